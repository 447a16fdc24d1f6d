import { CodedError } from '../core/codedError.ts'
import { asWritten } from '../texts/language.ts'

/** A capture that is not handed over because it may show what the person has masked. */
export class CaptureRefused extends CodedError<'refused'> {
  /** Inside of a capture a short reason for the log, to everybody else the sentence for the person. */
  constructor(message: string) {
    super('refused', asWritten(message))
  }
}

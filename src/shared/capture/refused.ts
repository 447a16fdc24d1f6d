import { CodedError } from '../core/codedError.ts'
import { asWritten } from '../texts/language.ts'

/** Thrown when a capture is not delivered because it may show what the person masked. */
export class CaptureRefused extends CodedError<'refused'> {
  /** While the picture is built, the message is a short reason for the log. Later it is the sentence for the person. */
  constructor(message: string) {
    super('refused', asWritten(message))
  }
}

import type { RefusalText } from '../texts/refusals.ts'

/** An expected refusal. The page gets the message, the application uses the code. */
export class CodedError<Code extends string = string> extends Error {
  readonly code: Code
  declare readonly message: RefusalText

  constructor(code: Code, message: RefusalText) {
    super(message)
    this.code = code
  }
}

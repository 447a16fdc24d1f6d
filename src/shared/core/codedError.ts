import type { RefusalText } from '../texts/refusals.ts'

/** A refusal that a page is told, with a code for the application's own use. Whatever else fails is told as unexpected. */
export class CodedError<Code extends string = string> extends Error {
  readonly code: Code
  declare readonly message: RefusalText

  constructor(code: Code, message: RefusalText) {
    super(message)
    this.code = code
  }
}

/**
 * A refusal that a page is told: its code, and its message, French or already in the interface's language. Whatever else
 * fails is told as an unexpected error.
 */
export class CodedError<Code extends string = string> extends Error {
  readonly code: Code

  constructor(code: Code, message: string) {
    super(message)
    this.code = code
  }
}

export type CodeBridgeErrorCode =
  | 'busy'
  | 'folder_missing'
  | 'gesture_required'
  | 'not_installed'
  | 'refused'
  | 'too_many'
  | 'unknown_folder'
  | 'unknown_session'
  | 'untrusted'
  | 'update_required'
  | 'workspace'

/** A refusal that the page is told: its code, and its message in French. */
export class CodeBridgeError extends Error {
  readonly code: CodeBridgeErrorCode

  constructor(code: CodeBridgeErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

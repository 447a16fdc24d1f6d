/*
 * Restricts the shared coded error to the refusal codes that the bridge may use.
 */
import { CodedError } from '../../shared/core/codedError.ts'

export class CodeBridgeError extends CodedError<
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
> {}

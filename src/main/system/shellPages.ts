import { type Privileges, protocol, type Session } from 'electron'

import { OCR_SCHEME, SHELL_SCHEME } from '../../shared/config.ts'
import { DOC_SCHEME, PREVIEW_SCHEME, SHELL_CSP, SHELL_TYPES } from '../../shared/core/shellFiles.ts'
import { answerWithFile } from '../core/pageFiles.ts'

/** Declares all schemes of the application at once, because Electron accepts one declaration, before it is ready. */
export function registerShellScheme(): void {
  const page: Privileges = { standard: true, secure: true }
  protocol.registerSchemesAsPrivileged([
    { scheme: SHELL_SCHEME, privileges: page },
    { scheme: PREVIEW_SCHEME, privileges: { ...page, supportFetchAPI: true, stream: true } },
    { scheme: DOC_SCHEME, privileges: { ...page, supportFetchAPI: true, stream: true } },
    { scheme: OCR_SCHEME, privileges: { ...page, supportFetchAPI: true } },
  ])
}

/** Refuses every permission to a session's pages. Without handlers, Electron would grant them all. */
export function refusePermissions(session: Session): void {
  session.setPermissionRequestHandler((_contents, _permission, answer) => answer(false))
  session.setPermissionCheckHandler(() => false)
}

/** Serves the application's own pages from `folder` to the pages of that session. */
export function serveShell(session: Session, folder: string): void {
  const pages = { scheme: SHELL_SCHEME, folder, types: SHELL_TYPES, policy: SHELL_CSP }
  session.protocol.handle(SHELL_SCHEME, (request) => answerWithFile(request, pages))
  refusePermissions(session)
}

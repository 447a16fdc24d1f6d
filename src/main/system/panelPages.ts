import { type Session, session } from 'electron'

import { SHELL_SCHEME } from '../../shared/config.ts'
import { PANELS_CSP, PANELS_TYPES } from '../../shared/core/shellFiles.ts'
import { PANELS_HOST, PANELS_ORIGIN } from '../../shared/panels/contract.ts'
import { answerWithFile } from '../core/pageFiles.ts'
import { refusePermissions } from './shellPages.ts'

/** The only addresses that a panel's page may load. */
const REACHED = [`${PANELS_ORIGIN}/`, 'blob:', 'data:', 'devtools:']

/** Returns the session of all code panels. Their pages can load only their own files. */
export function panelSession(folder: string): Session {
  const panels = session.fromPartition('kivoai-panels')
  const pages = {
    scheme: SHELL_SCHEME,
    host: PANELS_HOST,
    folder,
    types: PANELS_TYPES,
    policy: PANELS_CSP,
    headers: { 'Cross-Origin-Opener-Policy': 'same-origin' },
  }
  panels.protocol.handle(SHELL_SCHEME, (request) => answerWithFile(request, pages))
  refusePermissions(panels)
  panels.on('will-download', (event) => event.preventDefault())
  panels.webRequest.onBeforeRequest({ urls: ['<all_urls>'] }, ({ url }, answer) => {
    answer({ cancel: !REACHED.some((start) => url.startsWith(start)) })
  })
  return panels
}

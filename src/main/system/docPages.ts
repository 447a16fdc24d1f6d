import { type Session, session } from 'electron'

import { DOC_SCHEME } from '../../shared/core/shellFiles.ts'
import { refusePermissions, serveShell } from './shellPages.ts'

/** Returns the session of the pages that draw documents. It is separate, because a document may overload its page. */
export function docPageSession(folder: string): Session {
  const pages = session.fromPartition('kivoai-docview')
  serveShell(pages, folder)
  return pages
}

/** Returns the session of Chromium's PDF viewer, which can load only what `mayLoad` allows. */
export function pdfSession(
  answer: (request: Request) => Response,
  mayLoad: (url: string) => boolean,
  refused: () => void,
) {
  const viewer = session.fromPartition('kivoai-doc-pdf')
  viewer.protocol.handle(DOC_SCHEME, answer)
  viewer.webRequest.onBeforeRequest({ urls: ['<all_urls>'] }, ({ url }, verdict) => {
    const allowed = mayLoad(url)
    if (!allowed) refused()
    verdict({ cancel: !allowed })
  })
  refusePermissions(viewer)
  viewer.setDevicePermissionHandler(() => false)
  viewer.on('will-download', (event) => event.preventDefault())
  return viewer
}

import { type Session, session } from 'electron'

import { DOC_SCHEME } from '../../shared/core/shellFiles.ts'
import { refusePermissions, serveShell } from './shellPages.ts'

/** The session of the pages that draw documents: apart from the other pages, since a document may be too much for one. */
export function docPageSession(folder: string): Session {
  const pages = session.fromPartition('kivoai-docview')
  serveShell(pages, folder)
  return pages
}

/** The session of the browser's own viewer for PDF files. It reaches what `answer` gives, and nothing else. */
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

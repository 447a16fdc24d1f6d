import type { Session } from 'electron'

import type { Application } from '../application.ts'
import type { LocalOcrDeps } from '../capture/localOcr.ts'
import { ocrSession } from '../system/ocrSession.ts'
import { openOcrPage } from '../windows/ocrPage.ts'
import { ipcDeps } from './ipc.ts'

export function localOcrDeps(application: Application): LocalOcrDeps {
  const { devtools, paths } = application.context
  // Created at first use. Most people never need this session, and the start should not wait for it.
  let pages: Session | undefined
  return {
    openPage(onGone) {
      pages ??= ocrSession(paths.ocr)
      return openOcrPage(pages, paths.ocrBridgeScript, devtools, onGone)
    },
    ipc: ipcDeps(application),
  }
}

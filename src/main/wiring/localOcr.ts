import { BrowserWindow, type Session, session } from 'electron'

import { OCR_ORIGIN, OCR_PARTITION, OCR_SCHEME } from '../../shared/config.ts'
import { OCR_CSP, OCR_TYPES } from '../../shared/core/shellFiles.ts'
import type { Application } from '../application.ts'
import type { LocalOcrDeps, OcrPage } from '../capture/localOcr.ts'
import { log } from '../core/log.ts'
import { answerWithFile } from '../core/pageFiles.ts'
import { refusePermissions } from '../system/shellPages.ts'
import { localPagePreferences } from '../windows/localView.ts'
import { ipcDeps } from './ipc.ts'

/** Everything that the page may load: its own files, and the developer's tools. */
const REACHED = [`${OCR_ORIGIN}/`, 'devtools://']

function ocrSession(folder: string): Session {
  const reader = session.fromPartition(OCR_PARTITION)
  const pages = { scheme: OCR_SCHEME, folder, types: OCR_TYPES, policy: OCR_CSP }
  reader.protocol.handle(OCR_SCHEME, (request) => answerWithFile(request, pages))
  reader.webRequest.onBeforeRequest({ urls: ['<all_urls>'] }, ({ url }, verdict) => {
    const isAllowed = REACHED.some((start) => url.startsWith(start))
    if (!isAllowed) log.warn('lecture du texte : requête refusée')
    verdict({ cancel: !isAllowed })
  })
  refusePermissions(reader)
  reader.setDevicePermissionHandler(() => false)
  return reader
}

function openOcrPage(pages: Session, bridgeScript: string, devtools: boolean, onGone: () => void): OcrPage {
  const window = new BrowserWindow({
    show: false,
    width: 320,
    height: 240,
    skipTaskbar: true,
    focusable: false,
    webPreferences: {
      ...localPagePreferences(pages, bridgeScript, devtools),
      nodeIntegrationInWorker: false,
      // It is always hidden, and works only then.
      backgroundThrottling: false,
    },
  })
  const page = window.webContents
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.on('will-navigate', (event) => event.preventDefault())
  page.on('will-redirect', (event) => event.preventDefault())
  page.on('render-process-gone', onGone)
  window.on('closed', onGone)
  page.loadURL(`${OCR_ORIGIN}/ocr.html`).catch(onGone)
  return {
    id: page.id,
    send: (channel, payload) => page.send(channel, payload),
    destroy() {
      if (!window.isDestroyed()) window.destroy()
    },
  }
}

export function localOcrDeps(application: Application): LocalOcrDeps {
  const { devtools, paths } = application.context
  // A start waits for no session that most people never need.
  let pages: Session | undefined
  return {
    openPage(onGone) {
      pages ??= ocrSession(paths.ocr)
      return openOcrPage(pages, paths.ocrBridgeScript, devtools, onGone)
    },
    listen: (channel, listener) => ipcDeps(application).on(channel, listener),
  }
}

import { BrowserWindow, type Session } from 'electron'

import { OCR_ORIGIN } from '../../shared/config.ts'
import type { OcrPage } from '../capture/localOcr.ts'
import { localPagePreferences } from './localView.ts'

/** Opens the page that reads the text of captures, in a window that is never shown. */
export function openOcrPage(pages: Session, bridgeScript: string, devtools: boolean, onGone: () => void): OcrPage {
  const window = new BrowserWindow({
    show: false,
    width: 320,
    height: 240,
    skipTaskbar: true,
    focusable: false,
    webPreferences: {
      ...localPagePreferences(pages, bridgeScript, devtools),
      nodeIntegrationInWorker: false,
      // Chromium slows hidden pages down, and this one is always hidden.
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

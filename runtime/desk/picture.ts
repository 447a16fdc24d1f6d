import { setTimeout as wait } from 'node:timers/promises'
import { browser } from '../chromium/browser.ts'
import { takeSession } from '../chromium/targets.ts'
import { system } from '../system.ts'
import { PANEL_HEIGHT } from './wire.ts'

const DRAWN_WITHIN_MS = 5000

/** Takes a picture of the desk, which it opens in the application's own browser for that time. */
export async function takePicture(address: string, size: { width: number; height: number }): Promise<Buffer> {
  const { targetId } = await browser.ask<{ targetId: string }>('Target.createTarget', {
    url: `${address}#picture`,
    newWindow: true,
  })
  try {
    const sessionId = takeSession(targetId)
    const ask = <Result>(method: string, params?: object) => browser.ask<Result>(method, params, sessionId)
    await ask('Emulation.setDeviceMetricsOverride', {
      width: size.width,
      height: size.height + PANEL_HEIGHT,
      deviceScaleFactor: 1,
      mobile: false,
    })
    // The page reports its colour scheme to the runtime, so it must have the current one.
    const value = system.dark ? 'dark' : 'light'
    await ask('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
    await ask('Runtime.runIfWaitingForDebugger')
    // A view that never draws must not prevent the picture of the others.
    for (const end = Date.now() + DRAWN_WITHIN_MS; Date.now() < end; await wait(30)) {
      const { result } = await ask<{ result: { value?: boolean } }>('Runtime.evaluate', {
        expression: 'globalThis.deskIsDrawn?.()',
      })
      if (result.value) break
    }
    const { data } = await ask<{ data: string }>('Page.captureScreenshot')
    return Buffer.from(data, 'base64')
  } finally {
    browser.tell('Target.closeTarget', { targetId })
  }
}

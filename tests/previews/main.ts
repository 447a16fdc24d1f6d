/** Runs the unchanged application. The story can read what the Code page received for a picked element. */
import { webContents } from 'electron'

import type { Session as RuntimeSession } from '../../runtime/session.ts'

const TAKE = `(() => {
  const figure = document.querySelector('.previews figure')
  const message = document.querySelector('.composer textarea')
  if (!figure) return null
  const said = message.value.trim()
  message.value = ''
  figure.remove()
  return { said, picture: figure.querySelector('img').src, caption: figure.textContent }
})()`

export function takePicked(): unknown {
  const site = webContents.getAllWebContents().find((contents) => contents.getURL().includes('/code'))
  return site?.executeJavaScript(TAKE)
}

/** Whether the newest preview has the frame that shows the person which element they point at. */
export function isPicking(): unknown {
  const page = webContents.getAllWebContents().findLast((contents) => contents.getURL().startsWith('kivoai-preview:'))
  return page?.executeJavaScript(`document.querySelector('html > div') !== null`)
}

/** Asks for access to local addresses, as the person's browser does. The browser of the tests never asks for it. */
export async function localPermissions(): Promise<unknown> {
  const page = webContents.getAllWebContents().find((contents) => contents.getURL().startsWith('kivoai-preview:'))
  if (!page) return undefined
  const { permissionCheck, permissionRequest } = page.session as unknown as RuntimeSession
  const details = { requestingUrl: page.getURL(), isMainFrame: true }
  const looksUp = (name: string) => permissionCheck?.(null, name, details.requestingUrl, details)
  const asks = (name: string) =>
    new Promise((resolve) => permissionRequest?.(page as never, name, resolve, details as never))
  const names = ['local-network-access', 'loopback-network', 'geolocation']
  return Promise.all(names.flatMap((name) => [looksUp(name), asks(name)]))
}

await import('../../src/main/index.ts')

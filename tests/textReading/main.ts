/** Runs the application. The story can call the text recognition directly, and send requests from its hidden page. */
import { setTimeout as wait } from 'node:timers/promises'
import { nativeImage, webContents } from 'electron'
import type { Application } from '../../src/main/application.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'

let application: Application

launch((launched) => {
  application = start(launched)
})

export async function textOf(png: string): Promise<string | undefined> {
  const image = nativeImage.createFromBuffer(Buffer.from(png, 'base64'))
  return (await application.localOcr.read(image))?.text
}

/** Reads an image whose data is invalid. */
export function readNoise(): Promise<unknown> {
  const image = nativeImage.createFromBitmap(Buffer.alloc(4 * 1800), { width: 1800, height: 1 })
  return application.localOcr.read(Object.assign(image, { toPNG: () => Buffer.from('noise') }))
}

const page = () => webContents.getAllWebContents().find((contents) => contents.getURL().startsWith('kivoai-ocr:'))

/** Sends a request from the hidden page. Returns the status, or `refused` if it failed. */
export const request = (address: string) =>
  page()?.executeJavaScript(`fetch(${JSON.stringify(address)}).then(({ status }) => status, () => 'refused')`)

/** Crashes the hidden page as soon as there is one. */
export async function crash(): Promise<void> {
  while (!page()) await wait(20)
  page()?.forcefullyCrashRenderer()
}

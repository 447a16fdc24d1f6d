/** The application, whose reader can also be asked directly, and from whose hidden page a story tries to get out. */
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

/** What is no picture at all. */
export function readNoise(): Promise<unknown> {
  const image = nativeImage.createFromBitmap(Buffer.alloc(4 * 1800), { width: 1800, height: 1 })
  return application.localOcr.read(Object.assign(image, { toPNG: () => Buffer.from('noise') }))
}

const page = () => webContents.getAllWebContents().find((contents) => contents.getURL().startsWith('kivoai-ocr:'))

/** What becomes of a request of the hidden page: the status, or that it failed. */
export const request = (address: string) =>
  page()?.executeJavaScript(`fetch(${JSON.stringify(address)}).then(({ status }) => status, () => 'refused')`)

export const crash = () => page()?.forcefullyCrashRenderer() === undefined && page() !== undefined

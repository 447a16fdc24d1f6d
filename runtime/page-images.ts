import type { Page } from './chromium/page.ts'
import { openClipboard } from './clipboard.ts'

/** The actions of the context menu on the pictures and files of a page. */

/** Returns the picture at a place, converted to PNG. Runs in the page, as text. */
async function readImage(x: number, y: number): Promise<string> {
  const image = document.elementsFromPoint(x, y).find((element) => element instanceof HTMLImageElement)
  if (!image) return ''
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  canvas.getContext('2d')?.drawImage(image, 0, 0)
  const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  return (bytes as unknown as { toBase64(): string }).toBase64()
}

/** Copies the picture at a place in the view. */
export async function copyImage(page: Page, x: number, y: number): Promise<void> {
  const { zoom } = page.look
  const png = await page.evaluate(`(${readImage})(${x / zoom}, ${y / zoom})`, 'bridge')
  if (typeof png !== 'string' || png === '') return
  const lender = await openClipboard()
  await lender.run(async (base64: string) => {
    const blob = await (await fetch(`data:image/png;base64,${base64}`)).blob()
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })])
  }, png)
}

/**
 * Downloads a file. Runs in the page, as text. The script fetches the data first, because a link to a picture of
 * another site would open it instead.
 */
async function fetchFile(url: string): Promise<void> {
  const link = document.createElement('a')
  link.href = URL.createObjectURL(await (await fetch(url)).blob())
  const name = url.startsWith('data:') ? '' : URL.parse(url)?.pathname.split('/').at(-1)
  link.download = name || 'download'
  link.click()
}

export function download(page: Page, url: string): Promise<unknown> {
  return page.evaluate(`(${fetchFile})(${JSON.stringify(url)})`, 'bridge', true)
}

import type { Copied } from '../model.ts'
import { brought, say, upload } from './files.ts'
import { words } from './words.ts'

/** The formats that a page may put on the person's clipboard. */
const COPIES = ['text/plain', 'text/html', 'image/png']

function toBase64(bytes: ArrayBuffer): Promise<string> {
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''))
    reader.readAsDataURL(new Blob([bytes]))
  })
}

/** The limit for a paste. A longer message would break the connection to the application, or the one to its pages. */
const MOST_CHARACTERS = 60_000_000

/** Data that the browser has not allowed to copy yet. */
let waiting: Copied | undefined
/** The text that was copied last in the application, until the person pastes something else there. */
let own: string | undefined

/** Puts data that was copied in the application on the person's clipboard. */
export async function copyHere(copied: Copied): Promise<void> {
  waiting = undefined
  own = copied['text/plain']
  const blobs = COPIES.filter((type) => copied[type]).map((type) => {
    const bytes = Uint8Array.from(atob(copied[type] ?? ''), (letter) => letter.charCodeAt(0))
    return [type, new Blob([bytes], { type })]
  })
  if (blobs.length === 0) return
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]).catch(() => {
    waiting = copied
  })
}

// A browser allows a page to copy only within seconds after a click or a key, so each of them retries the copy.
for (const name of ['mouseup', 'keyup']) {
  document.addEventListener(name, () => {
    if (waiting) copyHere(waiting)
  })
}
// In another program the person may copy something newer, which must not be overwritten.
addEventListener('blur', () => {
  waiting = undefined
})

/**
 * Reads the person's clipboard for a menu entry that pastes. The browser may ask them first. Returns undefined when the
 * application must paste from its own clipboard.
 */
export async function readHere(): Promise<Copied | undefined> {
  if (waiting) return undefined
  const copied: Copied = {}
  const items = await navigator.clipboard.read().catch(() => [])
  for (const item of items) {
    for (const type of item.types.filter((one) => COPIES.includes(one))) {
      copied[type] = await toBase64(await (await item.getType(type)).arrayBuffer())
    }
  }
  if (items.length === 0 || (own !== undefined && copied['text/plain'] === own)) return undefined
  if (isTooMuch(copied)) return {}
  own = undefined
  return copied
}

function isTooMuch(copied: Copied): boolean {
  const isIt = Object.values(copied).reduce((sum, { length }) => sum + length, 0) > MOST_CHARACTERS
  if (isIt) say(words.tooMuch)
  return isIt
}

/** Reads a paste: texts, a picture or files. `copied` is empty if the application already has the data. */
export async function readPasted({
  clipboardData,
}: ClipboardEvent): Promise<{ copied: Copied; files?: string[] } | undefined> {
  const copied: Copied = {}
  if (waiting) return { copied }
  const items = brought(clipboardData)
  const [picture, ...more] = clipboardData?.files ?? []
  const texts = ['text/plain', 'text/html'].map((type) => [type, clipboardData?.getData(type) ?? ''] as const)
  // A picture that was copied itself, not as a file, has this name.
  const isPicture = picture?.type === 'image/png' && picture.name === 'image.png' && more.length === 0
  if (items.length > 0 && !isPicture) {
    own = undefined
    const files = await upload(items)
    return files.length > 0 ? { copied, files } : undefined
  }
  for (const [type, text] of texts) if (text) copied[type] = await toBase64(new TextEncoder().encode(text).buffer)
  if (isPicture) copied['image/png'] = await toBase64(await picture.arrayBuffer())
  if (own !== undefined && copied['text/plain'] === own) return { copied: {} }
  if (isTooMuch(copied)) return undefined
  own = undefined
  return { copied }
}

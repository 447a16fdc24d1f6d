import type { Copied } from '../model.ts'

/** The formats that a page may put on the person's clipboard. */
const COPIES = ['text/plain', 'text/html', 'image/png']

function toBase64(bytes: ArrayBuffer): Promise<string> {
  return new Promise((resolve) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''))
    reader.readAsDataURL(new Blob([bytes]))
  })
}

let waiting: Copied | undefined

/** What was copied in the application comes onto the person's clipboard. */
export async function copyHere(copied: Copied): Promise<void> {
  waiting = undefined
  const blobs = COPIES.filter((type) => copied[type]).map((type) => {
    const bytes = Uint8Array.from(atob(copied[type] ?? ''), (letter) => letter.charCodeAt(0))
    return [type, new Blob([bytes], { type })]
  })
  if (blobs.length === 0) return
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]).catch(() => {
    waiting = copied
  })
}

// A browser lets a page copy only within seconds after the person did something there.
for (const name of ['mouseup', 'keyup']) {
  document.addEventListener(name, () => {
    if (waiting) copyHere(waiting)
  })
}
// Whoever leaves for another program may copy something newer there.
addEventListener('blur', () => {
  waiting = undefined
})

/** What the person pastes: texts, and a picture that they copied. */
export async function readPasted({ clipboardData }: ClipboardEvent): Promise<Copied> {
  const copied: Copied = {}
  const picture = [...(clipboardData?.files ?? [])].find(({ type }) => type === 'image/png')
  const texts = ['text/plain', 'text/html'].map((type) => [type, clipboardData?.getData(type) ?? ''] as const)
  for (const [type, text] of texts) if (text) copied[type] = await toBase64(new TextEncoder().encode(text).buffer)
  if (picture) copied['image/png'] = await toBase64(await picture.arrayBuffer())
  return copied
}

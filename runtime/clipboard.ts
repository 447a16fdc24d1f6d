import { EventEmitter } from 'node:events'
import type { Clipboard } from 'electron'
import { browser } from './chromium/browser.ts'
import { type Lender, openAt } from './chromium/fetcher.ts'
import type { Copied } from './desk/model.ts'
import { defaultUserAgent } from './user-agent.ts'

const ORIGIN = 'https://clipboard.invalid'
const PERMISSIONS = ['clipboardReadWrite', 'clipboardSanitizedWrite']

/** Raises `changed` after every copy. */
export const copies = new EventEmitter()

/** Clipboard data that no page can write (files, and the formats of other programs), until the next copy. */
let foreign: Copied = {}
let page: Promise<Lender> | undefined

/** Opens a hidden page that uses the clipboard for the application. The browser has one clipboard for all its pages. */
async function open(): Promise<Lender> {
  const { browserContextId } = await browser.ask<{ browserContextId: string }>('Target.createBrowserContext', {
    disposeOnDetach: true,
  })
  await browser.ask('Browser.grantPermissions', { origin: ORIGIN, permissions: PERMISSIONS, browserContextId })
  const lender = await openAt(browserContextId, defaultUserAgent(), `${ORIGIN}/`)
  browser.listen(lender.session, (method) => {
    if (method !== 'Runtime.bindingCalled') return
    foreign = {}
    copies.emit('changed')
  })
  browser.tell('Runtime.enable', {}, lender.session)
  browser.tell('Runtime.addBinding', { name: 'changed' }, lender.session)
  await lender.run(() => {
    const { changed } = globalThis as unknown as { changed(text: string): void }
    navigator.clipboard.addEventListener('clipboardchange', () => changed(''))
  })
  return lender
}

export function openClipboard(): Promise<Lender> {
  page ??= open()
  return page
}

/** Reads the clipboard. Runs in the hidden page, as text. */
async function readThere(): Promise<Copied> {
  const copied: Copied = {}
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const bytes = new Uint8Array(await (await item.getType(type)).arrayBuffer())
      copied[type] = (bytes as unknown as { toBase64(): string }).toBase64()
    }
  }
  return copied
}

/** Writes to the clipboard. Runs in the hidden page, as text. */
async function writeThere(copied: Copied): Promise<void> {
  const blobs = Object.entries(copied).map(([type, data]) => {
    const { fromBase64 } = Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }
    return [type, new Blob([fromBase64.call(Uint8Array, data)], { type })]
  })
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
}

/** Returns all data on the clipboard, by its type. */
export async function readAll(): Promise<Copied> {
  return { ...(await (await openClipboard()).run(readThere)), ...foreign }
}

/** Copies data in any format, as another program would. */
export async function copyAll(copied: Copied): Promise<void> {
  const known = Object.entries(copied).filter(([type]) => /^(text\/(plain|html)|image\/png)$/.test(type))
  const changed = new Promise((resolve) => copies.once('changed', resolve))
  await (await openClipboard()).run(writeThere, known.length > 0 ? Object.fromEntries(known) : { 'text/plain': '' })
  await changed
  foreign = Object.fromEntries(Object.entries(copied).filter(([type]) => !(type in Object.fromEntries(known))))
}

export const clipboard = {
  writeText: async (text: string) =>
    (await openClipboard()).run((words: string) => navigator.clipboard.writeText(words), text),
  readText: async () => (await openClipboard()).run(() => navigator.clipboard.readText()),
  has: async (type: string) => formatOf(type) in (await readAll()),
  async read() {
    const copied = await readAll()
    const types = Object.keys(copied)
    const getType = async (type: string) => {
      const data = copied[formatOf(type)]
      if (data === undefined) throw new Error(`The clipboard has no ${type}`)
      return new Blob([Buffer.from(data, 'base64')], { type })
    }
    return types.length > 0 ? [{ types, getType }] : []
  },
} satisfies { [Name in keyof Clipboard]?: unknown }

/** Returns the system's name of a format. Callers write it as `electron application/osclipboard;format="NAME"`. */
function formatOf(type: string): string {
  return /^electron application\/osclipboard;\s*format="(.*)"$/.exec(type)?.[1] ?? type
}

import type { IntakeRefusal } from '../../shared/app/attachments.ts'
import { captureFileName } from '../../shared/site/desktop.ts'
import type { QuickPending } from '../../shared/site/kivoAI.ts'
import { encodeCapture, type Picture } from '../core/encodeCapture.ts'
import { log } from '../core/log.ts'
import { type IntakeFiles, readFilesIntake } from './filesIntake.ts'
import { pathFromFileNameW, pathsFromUriList } from './fileUrls.ts'

/** The system's clipboard. A type is a MIME type, or a native format with the name that `rawFormat` returns. */
interface IntakeClipboard {
  has(type: string): Promise<boolean>
  read(): Promise<readonly ClipboardEntry[]>
  readText(): Promise<string>
}

interface ClipboardEntry {
  readonly types: readonly string[]
  getType(type: string): Promise<unknown>
}

const rawFormat = (name: string) => `electron application/osclipboard;format="${name}"`

/** The formats with which password managers mark a copied secret, so that other programs don't read it. */
const CONCEALED_FORMATS: Readonly<Record<string, readonly string[]>> = {
  win32: ['ExcludeClipboardContentFromMonitorProcessing'],
  darwin: ['org.nspasteboard.ConcealedType', 'com.agilebits.onepassword'],
}
const CONCEALED_ELSEWHERE = ['x-kde-passwordManagerHint']
/** Formats of Windows that mark a copied secret if their value is 0. */
const HISTORY_FORMATS = ['CanIncludeInClipboardHistory', 'CanUploadToCloudClipboard']

/** Whether the copied content is marked as a secret. Rejects if this can't be determined; nothing may be read then. */
export async function clipboardConcealed(clipboard: IntakeClipboard, platform: string): Promise<boolean> {
  for (const name of CONCEALED_FORMATS[platform] ?? CONCEALED_ELSEWHERE) {
    if (await clipboard.has(rawFormat(name))) return true
  }
  if (platform !== 'win32') return false
  for (const format of HISTORY_FORMATS.map(rawFormat)) {
    if (!(await clipboard.has(format))) continue
    const value = await bytesOf(await readType(clipboard, await clipboard.read(), format))
    if (!value || value.length < 4 || value.readUInt32LE() === 0) return true
  }
  return false
}

async function readType(
  clipboard: IntakeClipboard,
  entries: readonly ClipboardEntry[],
  type: string,
): Promise<unknown> {
  const get = (entry: ClipboardEntry) => entry.getType(type).catch(() => undefined)
  const listing = entries.find(({ types }) => types.includes(type))
  if (listing) return get(listing)
  // The clipboard doesn't list all native formats, so an unlisted one is read directly.
  if (!(await clipboard.has(type).catch(() => false))) return undefined
  for (const entry of entries) {
    const value = await get(entry)
    if (value !== undefined && value !== null) return value
  }
  return undefined
}

async function bytesOf(value: unknown): Promise<Buffer | undefined> {
  if (typeof value === 'string') return Buffer.from(value)
  return value instanceof Blob ? Buffer.from(await value.arrayBuffer()) : undefined
}

async function textOf(value: unknown): Promise<string> {
  return (await bytesOf(value))?.toString() ?? ''
}

async function copiedPaths(
  clipboard: IntakeClipboard,
  entries: readonly ClipboardEntry[],
  platform: string,
): Promise<string[]> {
  const read = (type: string) => readType(clipboard, entries, type)
  const listed = pathsFromUriList(await textOf(await read('text/uri-list')), platform)
  if (listed.length > 0) return listed
  if (platform === 'win32') {
    const bytes = await bytesOf(await read(rawFormat('FileNameW')))
    const path = bytes && pathFromFileNameW(bytes)
    return path ? [path] : []
  }
  if (platform !== 'darwin') return []
  return pathsFromUriList(await textOf(await read(rawFormat('public.file-url'))), platform)
}

interface ClipboardIntakeDeps {
  readonly clipboard: IntakeClipboard
  readonly platform: string
  /** Decodes a picture. Returns an empty one if the bytes are not a picture. */
  decode(bytes: Buffer): Picture
  readonly files?: IntakeFiles
  /** Shortens a text to the length that the page accepts. */
  cut(text: string): string
}

/** Reads the clipboard for the quick window's page. Files have priority over text, and text over a picture. */
export async function readClipboardIntake(
  { clipboard, platform, decode, files, cut }: ClipboardIntakeDeps,
  now: Date,
  imageName = 'Image copiée {date}',
): Promise<QuickPending> {
  const source = 'clipboard'
  const refuse = (reason: IntakeRefusal): QuickPending => ({ source, refused: [reason] })
  if (await clipboardConcealed(clipboard, platform)) {
    log.info('presse-papiers : marqué par un gestionnaire de mots de passe, pas lu')
    return refuse('concealed')
  }
  const entries = await clipboard.read().catch(() => [])
  const paths = await copiedPaths(clipboard, entries, platform)
  if (paths.length > 0) return { ...(await readFilesIntake(paths, platform, files)), source }

  const attachText = cut(await clipboard.readText().catch(() => ''))
  if (attachText) return { source, attachText }

  const bytes = await bytesOf(await readType(clipboard, entries, 'image/png'))
  if (!bytes?.length) return refuse('empty')
  const image = encodeCapture(decode(bytes), captureFileName(imageName, now))
  if (!image) return refuse('too_large')
  const { name, type, dataBase64 } = image
  return { source, files: [{ name, type, dataBase64, size: Buffer.byteLength(dataBase64, 'base64') }] }
}

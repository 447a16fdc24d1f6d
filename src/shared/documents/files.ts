import { PRODUCT_NAME } from '../config.ts'

/**
 * Rules for file names from outside the application. Such a name must not lead out of its folder, hide the file's real
 * type, replace another file or make the file run as a program.
 */

const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

/** File extensions of programs, installers, scripts, shortcuts and disk images. */
const EXECUTABLE = words(`
  exe msi msix msixbundle appx appxbundle bat cmd com scr pif cpl msc lnk url inf reg ps1 psm1 psd1 vbs vbe js jse wsf
  wsh hta jar dll sys chm application gadget appref-ms app dmg pkg mpkg command tool workflow scpt sh bash zsh csh ksh
  run bin appimage deb rpm snap flatpak py pyw pl rb php iso img vhd vhdx msp mst ws wsc ps1xml ps2 ps2xml psc1 psc2 vb
  vbscript shb shs scf library-ms search-ms searchconnector-ms settingcontent-ms website appinstaller diagcab cab
  terminal fileloc inetloc webloc desktop kext plugin prefpane action osx bundle`)

/** File extensions of documents that can contain scripts or macros. */
const ACTIVE_DOCUMENT = words(`
  html htm xhtml xht shtml mht mhtml svg xml xsl xslt docm dotm xlsm xltm xlam pptm potm ppam ppsm sldm`)

/** File extensions that the person may open in the browser from a preview. */
const BROWSER_OPENABLE = words('html htm xhtml svg pdf png jpg jpeg gif webp avif txt md json')

/** Names that Windows reserves for devices, with any extension. */
const RESERVED = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i

/** The extended attribute that marks a downloaded file on macOS. */
export const QUARANTINE = 'com.apple.quarantine'

const MAX_NAME_LENGTH = 180
/** Linux and macOS allow 255 bytes. The rest is room for a number and for the extension of an unfinished download. */
const MAX_NAME_BYTES = 235
const MAX_EXTENSION_LENGTH = 12
/** Characters that are invisible or change the reading direction. */
export const INVISIBLE_CHARS = /[\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g
const FORBIDDEN_CHARS = /[\0-\x1f\x7f<>:"/\\|?*]/g

/** Returns a name that is valid and safe on every system, or `fallback` when nothing usable is left. */
export function safeFilename(raw: unknown, fallback = 'telechargement'): string {
  // Half a surrogate pair would be written to the disk as another character.
  const text = typeof raw === 'string' ? raw.toWellFormed() : ''
  const name = text
    .replace(INVISIBLE_CHARS, '')
    .replace(FORBIDDEN_CHARS, '_')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+/, '')
  const clean = trimEnd(name)
  return clean === '' || RESERVED.test(clean) ? fallback : fitDisk(shorten(clean))
}

/** Removes final dots and spaces. Windows drops them too, which could turn an earlier part into the extension. */
function trimEnd(name: string): string {
  let end = name.length
  while (name[end - 1] === '.' || name[end - 1] === ' ') end--
  return name.slice(0, end)
}

/** Shortens a name to `MAX_NAME_LENGTH` characters and keeps its extension. */
export function shorten(name: string): string {
  if (name.length <= MAX_NAME_LENGTH) return name
  const [base, extension] = splitName(name)
  const cut = base.slice(0, MAX_NAME_LENGTH - extension.length).replace(/[\ud800-\udbff]$/, '')
  return extension === '' ? trimEnd(cut) : cut + extension
}

/** Shortens a name to `MAX_NAME_BYTES`: most alphabets need several bytes for a letter. */
function fitDisk(name: string): string {
  const [base, extension] = splitName(name)
  const encoder = new TextEncoder()
  const room = new Uint8Array(MAX_NAME_BYTES - encoder.encode(extension).length)
  const { read } = encoder.encodeInto(base, room)
  if (read === base.length) return name
  return extension === '' ? trimEnd(base.slice(0, read)) : base.slice(0, read) + extension
}

/** Splits a name at its last dot. An ending that is too long for an extension stays in the name. */
function splitName(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 && name.length - dot <= MAX_EXTENSION_LENGTH ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** Returns the name if it is free, otherwise the name with the first free number. */
export function uniqueName(name: string, taken: (name: string) => boolean): string {
  if (!taken(name)) return name
  const [base, extension] = splitName(name)
  for (let number = 1; number <= 999; number++) {
    const numbered = `${base} (${number})${extension}`
    if (!taken(numbered)) return numbered
  }
  return `${base} (${Date.now()})${extension}`
}

/** Returns the extension in lower case, without its dot. It is empty for a name such as `.bashrc`. */
export function extensionOf(name: string): string {
  const file = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1)
  const dot = file.lastIndexOf('.')
  return dot > 0 ? file.slice(dot + 1).toLowerCase() : ''
}

export function isExecutableName(name: string): boolean {
  return EXECUTABLE.has(extensionOf(name))
}

function isActiveDocument(name: string): boolean {
  return ACTIVE_DOCUMENT.has(extensionOf(name))
}

/** Returns true when the notice of a finished download may only show the file in its folder, and not open it. */
export function mustNotOpenDownload(name: string): boolean {
  return isExecutableName(name) || isActiveDocument(name)
}

export function opensInBrowser(name: string): boolean {
  return BROWSER_OPENABLE.has(extensionOf(name)) && !isExecutableName(name)
}

/** Returns the content of the `Zone.Identifier` stream, which marks a downloaded file on Windows. */
export function zoneIdentifier(url: string): string {
  const from = URL.parse(url)
  const isWeb = from?.protocol === 'https:' || from?.protocol === 'http:'
  const lines = ['[ZoneTransfer]', 'ZoneId=3', ...(isWeb ? [`HostUrl=${from.protocol}//${from.host}/`] : [])]
  return lines.map((line) => `${line}\r\n`).join('')
}

/** Returns the value of the `QUARANTINE` attribute for a file that was downloaded at `nowMs`. */
export function quarantineValue(nowMs: number, agent: string = PRODUCT_NAME): string {
  return `0081;${Math.floor(nowMs / 1000).toString(16)};${agent.replaceAll(';', ' ')};`
}

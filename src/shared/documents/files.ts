import { PRODUCT_NAME } from '../config.ts'

/**
 * Names of files that come from outside. Such a name must not leave its folder, hide its true type, take the place of
 * another file or run as a program.
 */

const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/))

/** Extensions of programs, installers, scripts, shortcuts and disk images. */
const EXECUTABLE = words(`
  exe msi msix msixbundle appx appxbundle bat cmd com scr pif cpl msc lnk url inf reg ps1 psm1 psd1 vbs vbe js jse wsf
  wsh hta jar dll sys chm application gadget appref-ms app dmg pkg mpkg command tool workflow scpt sh bash zsh csh ksh
  run bin appimage deb rpm snap flatpak py pyw pl rb php iso img vhd vhdx msp mst ws wsc ps1xml ps2 ps2xml psc1 psc2 vb
  vbscript shb shs scf library-ms search-ms searchconnector-ms settingcontent-ms website appinstaller diagcab cab
  terminal fileloc inetloc webloc desktop kext plugin prefpane action osx bundle`)

/** Extensions of documents that can carry scripts or macros. */
const ACTIVE_DOCUMENT = words(`
  html htm xhtml xht shtml mht mhtml svg xml xsl xslt docm dotm xlsm xltm xlam pptm potm ppam ppsm sldm`)

/** Extensions that the person may open in the browser from a preview. */
const BROWSER_OPENABLE = words('html htm xhtml svg pdf png jpg jpeg gif webp avif txt md json')

/** Names that Windows takes for a device, whatever their extension. */
const RESERVED = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i

/** The attribute by which macOS knows a file from the internet. */
export const QUARANTINE = 'com.apple.quarantine'

const MAX_NAME_LENGTH = 180
/** Linux and macOS take 255; a number for a taken name and the end of an unfinished file need some of them. */
const MAX_NAME_BYTES = 235
const MAX_EXTENSION_LENGTH = 12
/** They are not seen, or turn the reading order. */
export const INVISIBLE_CHARS = /[\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g
const FORBIDDEN_CHARS = /[\0-\x1f\x7f<>:"/\\|?*]/g

/** A name that is sound in any folder of any system; `fallback` where nothing usable remains, even an empty one. */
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

/** Windows drops these from a name's end, and what stands before them becomes the extension. */
function trimEnd(name: string): string {
  let end = name.length
  while (name[end - 1] === '.' || name[end - 1] === ' ') end--
  return name.slice(0, end)
}

/** Cuts a name that is too long, and keeps its extension. */
export function shorten(name: string): string {
  if (name.length <= MAX_NAME_LENGTH) return name
  const [base, extension] = splitName(name)
  const cut = base.slice(0, MAX_NAME_LENGTH - extension.length).replace(/[\ud800-\udbff]$/, '')
  return extension === '' ? trimEnd(cut) : cut + extension
}

/** Cuts a name of many bytes a letter, as in most alphabets, to what a disk takes. */
function fitDisk(name: string): string {
  const [base, extension] = splitName(name)
  const encoder = new TextEncoder()
  const room = new Uint8Array(MAX_NAME_BYTES - encoder.encode(extension).length)
  const { read } = encoder.encodeInto(base, room)
  if (read === base.length) return name
  return extension === '' ? trimEnd(base.slice(0, read)) : base.slice(0, read) + extension
}

/** The name before and from its last dot. What is too long to be an extension belongs to the name. */
function splitName(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 && name.length - dot <= MAX_EXTENSION_LENGTH ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

/** The name itself, or the first numbered one that no file has. */
export function uniqueName(name: string, taken: (name: string) => boolean): string {
  if (!taken(name)) return name
  const [base, extension] = splitName(name)
  for (let number = 1; number <= 999; number++) {
    const numbered = `${base} (${number})${extension}`
    if (!taken(numbered)) return numbered
  }
  return `${base} (${Date.now()})${extension}`
}

/** In lower case and without its dot; empty for a name such as `.bashrc`. */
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

/** Whether the notice of a finished download may only show this file in its folder. */
export function mustNotOpenDownload(name: string): boolean {
  return isExecutableName(name) || isActiveDocument(name)
}

export function opensInBrowser(name: string): boolean {
  return BROWSER_OPENABLE.has(extensionOf(name)) && !isExecutableName(name)
}

/** The `Zone.Identifier` stream by which Windows knows a file from the internet. */
export function zoneIdentifier(url: string): string {
  const from = URL.parse(url)
  const isWeb = from?.protocol === 'https:' || from?.protocol === 'http:'
  const lines = ['[ZoneTransfer]', 'ZoneId=3', ...(isWeb ? [`HostUrl=${from.protocol}//${from.host}/`] : [])]
  return lines.map((line) => `${line}\r\n`).join('')
}

/** The value of the `QUARANTINE` attribute of a file downloaded now. */
export function quarantineValue(nowMs: number, agent: string = PRODUCT_NAME): string {
  return `0081;${Math.floor(nowMs / 1000).toString(16)};${agent.replaceAll(';', ' ')};`
}

import { MAX_ATTACH_FILES, MAX_ATTACH_PATH_LENGTH } from '../core/attach.ts'
import { extensionOf, INVISIBLE_CHARS, isExecutableName, shorten } from '../documents/files.ts'
import { checkFolderArg } from './openFolder.ts'

/** Selects the files that the system hands over for a message, and names the reasons for refusing the others. */

export const MAX_ATTACH_FILE_BYTES = 32 * 1024 * 1024
const MAX_ATTACH_TOTAL_BYTES = 64 * 1024 * 1024

/** The reasons for refusing a file, in the order in which they are reported to the page. */
const INTAKE_REFUSALS = [
  'concealed',
  'empty',
  'executable',
  'folder',
  'too_large',
  'too_many',
  'unreadable',
  'network',
  'invalid',
] as const
export type IntakeRefusal = (typeof INTAKE_REFUSALS)[number]

/** Returns each reason once, in the fixed order. */
export function uniqueRefusals(list: readonly IntakeRefusal[]): IntakeRefusal[] {
  return INTAKE_REFUSALS.filter((reason) => list.includes(reason))
}

type AttachPath = { ok: true; path: string; name: string } | { ok: false; reason: IntakeRefusal }

const refused = (reason: IntakeRefusal): AttachPath => ({ ok: false, reason })

/** Checks a file's path as it was handed over. Only the text counts: the file system is not read. */
export function checkAttachPath(raw: unknown, platform: string): AttachPath {
  if (typeof raw !== 'string' || raw.length > MAX_ATTACH_PATH_LENGTH) return refused('invalid')
  const place = checkFolderArg(raw, platform)
  if (!place.ok) {
    if (place.reason === 'network') return refused('network')
    return refused(place.reason === 'drive_root' ? 'folder' : 'invalid')
  }
  const name = lastSegment(place.path)
  if (name === '') return refused('invalid')
  return isExecutableName(name) ? refused('executable') : { ok: true, path: place.path, name }
}

function lastSegment(path: string): string {
  return path.split(/[\\/]/).findLast((segment) => segment !== '') ?? ''
}

/** Returns the file name that the page shows. */
export function cleanAttachName(name: string, fallback = 'fichier'): string {
  const shown = lastSegment(name)
    .replace(/[\0-\x1f\x7f]/g, '')
    .replace(INVISIBLE_CHARS, '')
    .trim()
  return shorten(shown) || fallback
}

interface SizedFile {
  readonly size: number
}

/** Takes the files that fit, in order. A later file can still fit after a larger one was refused. */
export function pickAttachments<File extends SizedFile>(
  files: readonly File[],
): { chosen: File[]; refused: IntakeRefusal[] } {
  const chosen: File[] = []
  const refused: IntakeRefusal[] = []
  let total = 0
  for (const file of files) {
    if (chosen.length >= MAX_ATTACH_FILES) refused.push('too_many')
    else if (!fits(file.size, total)) refused.push('too_large')
    else if (file.size <= 0) refused.push('empty')
    else {
      chosen.push(file)
      total += file.size
    }
  }
  return { chosen, refused }
}

/** Returns true when a file of this size fits beside files of `total` bytes. */
export function fits(size: number, total: number): boolean {
  return size <= MAX_ATTACH_FILE_BYTES && total + size <= MAX_ATTACH_TOTAL_BYTES
}

const OFFICE = 'application/vnd.openxmlformats-officedocument'
const OPEN_DOCUMENT = 'application/vnd.oasis.opendocument'

const MIME_TYPES: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  heic: 'image/heic',
  heif: 'image/heif',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  txt: 'text/plain',
  md: 'text/markdown',
  csv: 'text/csv',
  tsv: 'text/tab-separated-values',
  json: 'application/json',
  xml: 'application/xml',
  html: 'text/html',
  htm: 'text/html',
  rtf: 'application/rtf',
  doc: 'application/msword',
  docx: `${OFFICE}.wordprocessingml.document`,
  xls: 'application/vnd.ms-excel',
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  ppt: 'application/vnd.ms-powerpoint',
  pptx: `${OFFICE}.presentationml.presentation`,
  odt: `${OPEN_DOCUMENT}.text`,
  ods: `${OPEN_DOCUMENT}.spreadsheet`,
  odp: `${OPEN_DOCUMENT}.presentation`,
  epub: 'application/epub+zip',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  ogg: 'audio/ogg',
  mp4: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  zip: 'application/zip',
}

export function mimeTypeOf(name: string): string {
  const extension = extensionOf(name)
  return (Object.hasOwn(MIME_TYPES, extension) && MIME_TYPES[extension]) || 'application/octet-stream'
}

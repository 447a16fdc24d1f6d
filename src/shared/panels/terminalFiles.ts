import { isRecord } from '../core/json.ts'

/** The package of the pseudo-terminal. Its native parts are packages of the same scope, so all of it is checked. */
export const PTY_MODULE = '@lydell/node-pty'
const ROOT_PACKAGE = 'node-pty/package.json'

const MANIFEST_VERSION = 2
const MAX_PATH = 512

/** The fields of a `package.json` that decide which file is loaded. */
export interface PackageFields {
  readonly main: string | null
  readonly type: string | null
  readonly exports: unknown
  readonly imports: unknown
}

/** The list of the module's files as the build shipped them. */
interface PtyManifest {
  readonly version: typeof MANIFEST_VERSION
  readonly module: typeof PTY_MODULE
  readonly moduleVersion: string
  /** The SHA-256 digest of each file, by its path. */
  readonly files: Readonly<Record<string, string>>
  readonly packageJsons: Readonly<Record<string, PackageFields>>
}

/** An entry that was found in the module's folder. `fields` is null for a `package.json` that can't be parsed. */
export type PtyEntry = { readonly path: string } & (
  | { readonly kind: 'link' | 'other' }
  | { readonly kind: 'package'; readonly fields: PackageFields | null }
  | { readonly kind: 'file'; readonly digest: string }
)

type PtyVerdict = { readonly ok: true } | { readonly ok: false; readonly reason: string; readonly path: string }

export function packageFields(value: unknown): PackageFields | null {
  if (!isRecord(value)) return null
  const { main, type, exports = null, imports = null } = value
  return {
    main: typeof main === 'string' ? main : null,
    type: typeof type === 'string' ? type : null,
    exports,
    imports,
  }
}

function isSoundPath(path: string): boolean {
  if (path === '' || path.length > MAX_PATH || /[\\\0-\x1f]/.test(path) || path.startsWith('/')) return false
  return !path.split('/').some((segment) => segment === '.' || segment === '..')
}

/** Returns the manifest, or null when any part of it is invalid. */
export function readPtyManifest(value: unknown): PtyManifest | null {
  if (!isRecord(value)) return null
  const { version, module, moduleVersion, files, packageJsons } = value
  if (version !== MANIFEST_VERSION || module !== PTY_MODULE || typeof moduleVersion !== 'string') return null
  if (!isRecord(files) || !isRecord(packageJsons)) return null
  const digests = Object.entries(files)
  const packages = Object.entries(packageJsons)
  const isDigest = (digest: unknown) => typeof digest === 'string' && /^[0-9a-f]{64}$/.test(digest)
  if (digests.length === 0 || !digests.every(([path, digest]) => isSoundPath(path) && isDigest(digest))) return null
  if (!packages.every(([path, fields]) => isSoundPath(path) && path.endsWith('package.json') && isRecord(fields))) {
    return null
  }
  if (!Object.hasOwn(packageJsons, ROOT_PACKAGE)) return null
  return {
    version,
    module,
    moduleVersion,
    files: files as Record<string, string>,
    packageJsons: Object.fromEntries(packages.map(([path, fields]) => [path, packageFields(fields)])) as Record<
      string,
      PackageFields
    >,
  }
}

/** Returns true for files that signing on macOS changes. The system itself refuses them after any later change. */
function signedByPlatform(path: string, platform: NodeJS.Platform): boolean {
  return platform === 'darwin' && (path.endsWith('.node') || /(?:^|\/)spawn-helper$/.test(path))
}

function problemOf(entry: PtyEntry, manifest: PtyManifest, platform: NodeJS.Platform): string | undefined {
  const { path } = entry
  if (entry.kind === 'package') {
    if (!Object.hasOwn(manifest.packageJsons, path)) return 'description de paquet en plus'
    const same = JSON.stringify(entry.fields) === JSON.stringify(manifest.packageJsons[path])
    return same ? undefined : 'description de paquet modifiée'
  }
  if (entry.kind !== 'file') return 'lien ou fichier spécial'
  if (!Object.hasOwn(manifest.files, path)) return 'fichier en plus'
  if (signedByPlatform(path, platform) || entry.digest === manifest.files[path]) return undefined
  return 'fichier modifié'
}

/** Checks that a folder contains only files that were shipped, unchanged. Files for other systems may be missing. */
export function checkPtyEntries(
  entries: readonly PtyEntry[],
  manifest: PtyManifest,
  platform: NodeJS.Platform,
): PtyVerdict {
  if (entries.length === 0) return { ok: false, reason: 'dossier vide', path: '' }
  for (const entry of entries) {
    const reason = problemOf(entry, manifest, platform)
    if (reason) return { ok: false, reason, path: entry.path }
  }
  return { ok: true }
}

/** What signing changes in a Windows program: its checksum, its certificate entry and everything from `end` on. */
interface PeLayout {
  readonly checksum: number
  readonly certificates: number
  readonly end: number
}

const PE32 = 0x10b
const PE32_PLUS = 0x20b
const CERTIFICATES = 4
const SECTION_BYTES = 40

/** Returns the layout of a Windows program or library, or null when the bytes are not a valid one. */
export function peLayout(bytes: Uint8Array): PeLayout | null {
  const size = bytes.byteLength
  const view = new DataView(bytes.buffer, bytes.byteOffset, size)
  const u16 = (at: number) => view.getUint16(at, true)
  const u32 = (at: number) => view.getUint32(at, true)
  if (size < 64 || bytes[0] !== 77 || bytes[1] !== 90) return null
  const header = u32(60)
  if (header < 64 || header > size - 24 || u32(header) !== 0x4550) return null

  const optional = header + 24
  const optionalSize = u16(header + 20)
  const sections = optional + optionalSize
  if (optionalSize < 2 || sections > size) return null
  const magic = u16(optional)
  if (magic !== PE32 && magic !== PE32_PLUS) return null
  const directories = optional + (magic === PE32 ? 96 : 112)
  const certificates = directories + CERTIFICATES * 8
  if (certificates + 8 > sections || u32(directories - 4) <= CERTIFICATES) return null

  const count = u16(header + 6)
  if (count === 0 || sections + count * SECTION_BYTES > size) return null
  let sectionsEnd = u32(optional + 60)
  for (let at = sections; at < sections + count * SECTION_BYTES; at += SECTION_BYTES) {
    const rawSize = u32(at + 16)
    if (rawSize > 0) sectionsEnd = Math.max(sectionsEnd, u32(at + 20) + rawSize)
  }
  if (sectionsEnd > size) return null

  const [offset, length] = [u32(certificates), u32(certificates + 4)]
  const layout = { checksum: optional + 64, certificates }
  if (offset === 0 && length === 0) return { ...layout, end: size }
  const isAtEnd = length >= 8 && offset % 8 === 0 && offset >= sectionsEnd && offset + length === size
  return isAtEnd ? { ...layout, end: offset } : null
}

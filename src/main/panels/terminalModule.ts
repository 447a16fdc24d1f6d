import { createHash } from 'node:crypto'
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import {
  checkPtyEntries,
  type PackageFields,
  PTY_MODULE,
  type PtyEntry,
  packageFields,
  peLayout,
  readPtyManifest,
} from '../../shared/panels/terminalFiles.ts'
import { log } from '../core/log.ts'

/**
 * The native module for terminals. It runs inside the application, so an installed application loads it only if its
 * files are those that were shipped.
 */
export type PtyModule = typeof import('@lydell/node-pty')

export const PTY_MANIFEST_FILE = 'pty-manifest.json'

const MAX_FILES = 5000
const ARCHIVE = 'app.asar'
/**
 * The prefixes of the hashes of files that may be signed after the build. A new prefix makes every manifest invalid.
 */
const WHOLE = 'kivo:not-a-pe-v1\0'
const UNSIGNED = 'kivo:pe-without-signing-v1\0'

/** Returns the hash of a file. For a Windows program or library, the hash leaves out the parts that signing changes. */
export function ptyDigest(path: string, bytes: Uint8Array): string {
  const hash = createHash('sha256')
  if (!/\.(?:exe|dll|node)$/i.test(path)) return hash.update(bytes).digest('hex')
  const layout = peLayout(bytes)
  if (!layout) return hash.update(WHOLE).update(bytes).digest('hex')
  const { checksum, certificates, end } = layout
  const record = Buffer.alloc(12)
  for (const [n, value] of [checksum, certificates, end].entries()) record.writeUInt32LE(value, n * 4)
  return hash
    .update(UNSIGNED)
    .update(record)
    .update(bytes.subarray(0, checksum))
    .update(bytes.subarray(checksum + 4, certificates))
    .update(bytes.subarray(certificates + 8, end))
    .digest('hex')
}

function fieldsOf(file: string): PackageFields | null {
  try {
    return packageFields(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return null
  }
}

/** Lists everything in a folder, in the same order on every system. Links are listed but not followed. */
export function ptyEntries(folder: string, wanted: (path: string) => boolean = () => true): PtyEntry[] {
  const entries: PtyEntry[] = []
  const walk = (within: string) => {
    for (const name of readdirSync(join(folder, within)).sort()) {
      const path = within === '' ? name : `${within}/${name}`
      const file = join(folder, path)
      const stats = lstatSync(file)
      if (stats.isDirectory()) walk(path)
      else if (wanted(path)) {
        if (entries.length === MAX_FILES) throw new Error(`${PTY_MODULE} : plus de ${MAX_FILES} fichiers`)
        if (stats.isSymbolicLink()) entries.push({ path, kind: 'link' })
        else if (!stats.isFile()) entries.push({ path, kind: 'other' })
        else if (name === 'package.json') entries.push({ path, kind: 'package', fields: fieldsOf(file) })
        else entries.push({ path, kind: 'file', digest: ptyDigest(path, readFileSync(file)) })
      }
    }
  }
  walk('')
  return entries
}

const scopeIn = (folder: string) => join(folder, 'node_modules', PTY_MODULE, '..')

function archiveOf(resourcesPath: string, appPath: string | undefined): string {
  return appPath && /\.asar$/i.test(appPath) ? appPath : join(resourcesPath, ARCHIVE)
}

/** Checks that the files of the installed module are exactly those that were shipped. */
export function verifyPtyFiles(
  resourcesPath: string,
  appPath: string | undefined,
  platform: NodeJS.Platform = process.platform,
): { readonly ok: true } | { readonly ok: false; readonly reason: string } {
  try {
    const file = join(archiveOf(resourcesPath, appPath), 'dist', PTY_MANIFEST_FILE)
    const manifest = readPtyManifest(JSON.parse(readFileSync(file, 'utf8')))
    if (!manifest) return { ok: false, reason: 'manifeste illisible' }
    const entries = ptyEntries(scopeIn(join(resourcesPath, `${ARCHIVE}.unpacked`)))
    const verdict = checkPtyEntries(entries, manifest, platform)
    return verdict.ok ? verdict : { ok: false, reason: `${verdict.reason} (${verdict.path})` }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return { ok: false, reason: (code ?? message).slice(0, 200) }
  }
}

/** Returns the paths where the module may be, in the order in which they are tried. */
export function ptyModulePaths(
  resourcesPath: string | undefined,
  appPath: string | undefined,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const within = (folder: string) => join(folder, 'node_modules', PTY_MODULE)
  if (resourcesPath === undefined) return [...(appPath ? [within(appPath)] : []), PTY_MODULE]
  const unpacked = within(join(resourcesPath, `${ARCHIVE}.unpacked`))
  return platform === 'darwin' ? [within(archiveOf(resourcesPath, appPath)), unpacked] : [unpacked]
}

/** The result of loading the module, which is tried only once in this process. */
let loaded: { readonly module?: PtyModule; readonly refused: boolean } | undefined

/** Returns the module, or undefined if it is missing, can't be loaded, or was changed after the installation. */
export function loadPty(resourcesPath: string | undefined, appPath: string | undefined): PtyModule | undefined {
  loaded ??= load(resourcesPath, appPath)
  return loaded.module
}

/** Returns true if the module was not loaded because its files are not those that were shipped. */
export const isPtyRefused = () => loaded?.refused === true

function load(resourcesPath: string | undefined, appPath: string | undefined): NonNullable<typeof loaded> {
  const check = resourcesPath === undefined ? ({ ok: true } as const) : verifyPtyFiles(resourcesPath, appPath)
  if (!check.ok) {
    log.warn('terminal : module refusé, ses fichiers ne sont pas ceux de l’application', check.reason)
    return { refused: true }
  }
  const require = createRequire(import.meta.url)
  let failure: unknown = 'absent'
  for (const path of ptyModulePaths(resourcesPath, appPath)) {
    if (path !== PTY_MODULE && !existsSync(path)) continue
    try {
      return { module: require(path) as PtyModule, refused: false }
    } catch (error) {
      failure = error
    }
  }
  log.warn('terminal : module indisponible', String(failure).slice(0, 300))
  return { refused: false }
}

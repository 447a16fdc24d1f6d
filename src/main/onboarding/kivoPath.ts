import { execFileSync } from 'node:child_process'
import { appendFileSync, closeSync, existsSync, fstatSync, ftruncateSync, openSync, readFileSync } from 'node:fs'
import { join, posix } from 'node:path'
import { regLines, regString, regValueLine } from '../../shared/core/regExport.ts'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import type { Environment } from '../core/findPrograms.ts'
import { exportedKey, REG_TIMEOUT_MS, runReg } from '../core/regExe.ts'
import { writeAtomic } from './kivoInstall.ts'

/** Makes `kivo` a command of every new terminal. The person's own entries are never removed or rewritten. */

export type PathOutcome =
  /** `file` is the start-up file that holds the folder. */
  | { readonly status: 'added' | 'present'; readonly file?: string }
  | { readonly status: 'failed'; readonly file?: string; readonly detail: string }

// Windows: the value `Path` of the person's own environment

interface RegText {
  /** In an expandable value, Windows replaces `%NAME%` by that variable. A plain value keeps it as text. */
  readonly type: 'REG_SZ' | 'REG_EXPAND_SZ'
  readonly value: string
}

const ENVIRONMENT_KEY = 'HKCU\\Environment'

function regData(text: string, name: string): string | undefined {
  for (const line of regLines(text)) {
    const value = regValueLine(line)
    if (value?.name.toLowerCase() === name.toLowerCase()) return value.data
  }
  return undefined
}

function readRegText(data: string): RegText | undefined {
  const plain = regString(data)
  if (plain !== undefined) return { type: 'REG_SZ', value: plain }
  const [, list] = /^hex\(2\):(.*)$/.exec(data) ?? []
  if (list === undefined) return undefined
  const bytes = list.split(',').map((byte) => byte.trim())
  if (bytes.join('') === '') return { type: 'REG_EXPAND_SZ', value: '' }
  if (bytes.length % 2 !== 0 || !bytes.every((byte) => /^[0-9a-f]{1,2}$/i.test(byte))) return undefined
  const value = new TextDecoder('utf-16le', { ignoreBOM: true }).decode(
    Uint8Array.from(bytes, (byte) => Number.parseInt(byte, 16)),
  )
  return { type: 'REG_EXPAND_SZ', value: value.replace(/\0+$/, '') }
}

/** Returns a text value from an export of the registry. */
export function parseRegExport(text: string, name: string): RegText | undefined {
  const data = regData(text, name)
  return data === undefined ? undefined : readRegText(data)
}

/** Returns the person's own `Path`, nothing if there is none, or "error" if there may be one that cannot be read. */
export function readUserPath(): RegText | 'error' | undefined {
  const text = exportedKey(ENVIRONMENT_KEY, 'kivo-desktop-path-', 'environment.reg')
  if (text === null) return 'error'
  const data = regData(text, 'Path')
  if (data === undefined) return undefined
  const path = parseRegExport(text, 'Path')
  // Writing back a value of another kind, or one that was not read completely, would delete entries of the person.
  const hasLineBreak = data.replace(/\\["\\]/g, '').includes('\\')
  return path === undefined || hasLineBreak || path.value.includes('\ufffd') ? 'error' : path
}

function expandVars(text: string, env: Environment): string {
  const values = new Map(Object.entries(env).map(([name, value]) => [name.toLowerCase(), value]))
  return text.replace(/%([^%]+)%/g, (reference, name: string) => values.get(name.toLowerCase()) ?? reference)
}

function windowsPathHas(raw: string, dir: string, env: Environment): boolean {
  const plain = (folder: string) => folder.replace(/[\\/]+$/, '').toLowerCase()
  const entries = raw.split(';').flatMap((entry) => entry.trim() || [])
  return entries.some((entry) => [entry, expandVars(entry, env)].some((folder) => plain(folder) === plain(dir)))
}

export function windowsPathWith(raw: string, dir: string, env: Environment): { value: string; changed: boolean } {
  if (windowsPathHas(raw, dir, env)) return { value: raw, changed: false }
  const before = raw.replace(/;+$/, '')
  return { value: before ? `${before};${dir}` : dir, changed: true }
}

export function addToWindowsUserPath(dir: string, env: Environment): PathOutcome {
  const failed = (detail: string) => ({ status: 'failed', detail }) as const
  const before = readUserPath()
  if (before === 'error') return failed('Le PATH de l’utilisateur n’a pas pu être lu.')
  const { type, value: raw } = before ?? { type: 'REG_EXPAND_SZ', value: '' }
  const { value, changed } = windowsPathWith(raw, dir, env)
  if (!changed) return { status: 'present' }
  if (!runReg(['add', ENVIRONMENT_KEY, '/v', 'Path', '/t', type, '/d', value, '/f'])) {
    return failed('Le PATH de l’utilisateur n’a pas pu être modifié.')
  }
  const after = readUserPath()
  if (after === 'error' || after?.value !== value) {
    return failed('Le PATH de l’utilisateur n’a pas été écrit comme prévu.')
  }
  announceEnvironment(env)
  return { status: 'added' }
}

/**
 * Notifies the running programs that the environment has changed, which `reg.exe` doesn't do. Otherwise the Explorer
 * would start new terminals with the old `Path` until the next sign-in. .NET announces every change, even the removal
 * of a variable that never existed.
 */
function announceEnvironment(env: Environment): void {
  const powershell = windowsSystemExe('WindowsPowerShell\\v1.0\\powershell.exe', env)
  const command = "[Environment]::SetEnvironmentVariable('KIVO_PATH', $null, 'User')"
  try {
    const options = { windowsHide: true, stdio: 'ignore', timeout: REG_TIMEOUT_MS } as const
    execFileSync(powershell, ['-NoProfile', '-NonInteractive', '-Command', command], options)
  } catch {
    // The entry is written, but has no effect before the next sign-in.
  }
}

// Other systems: a start-up file of the person's shell

const PATH_BLOCK_START = '# >>> kivo cli >>>'
const PATH_BLOCK_END = '# <<< kivo cli <<<'

/**
 * Returns the lines for shells like sh. The first one is empty, so that the marker never joins an unfinished last line.
 */
function pathBlock(dir: string): string {
  const quoted = dir.replace(/[\\"$`]/g, '\\$&')
  return `\n${PATH_BLOCK_START}\nexport PATH="${quoted}:$PATH"\n${PATH_BLOCK_END}\n`
}

function fishFile(dir: string): string {
  const plain = /^[\p{L}\p{N}/._+@-]+$/u.test(dir)
  return `# Kivo CLI\nfish_add_path -g ${plain ? dir : `'${dir.replace(/[\\']/g, '\\$&')}'`}\n`
}

interface ShellRc {
  readonly file: string
  /** `block` adds lines to the person's own file. fish has a folder for separate files. */
  readonly form: 'block' | 'fish'
}

/** Returns the start-up file of a shell. A folder that `env` names for it replaces the one in the home folder. */
export function shellRcFor(shell: string | undefined, platform: string, home: string, env: Environment = {}): ShellRc {
  const folder = (name: string, usual: string) => (env[name]?.startsWith('/') ? env[name] : usual)
  const onMac = platform === 'darwin'
  const name = posix.basename(shell || (onMac ? '/bin/zsh' : '/bin/sh'))
  if (name === 'fish') {
    return { file: join(folder('XDG_CONFIG_HOME', join(home, '.config')), 'fish/conf.d/kivo.fish'), form: 'fish' }
  }
  if (name === 'zsh') return { file: join(folder('ZDOTDIR', home), '.zshrc'), form: 'block' }
  if (name !== 'bash') return { file: join(home, '.profile'), form: 'block' }
  return { file: onMac ? bashLoginFile(home) : join(home, '.bashrc'), form: 'block' }
}

/**
 * Returns the login file that bash reads: the first one that exists. A new one ahead of it would disable the person's.
 */
function bashLoginFile(home: string): string {
  const usual = join(home, '.bash_profile')
  return [usual, join(home, '.bash_login'), join(home, '.profile')].find((file) => existsSync(file)) ?? usual
}

export function unixPathHas(pathEnv: string | undefined, dir: string): boolean {
  const plain = (folder: string) => folder.replace(/\/+$/, '')
  return (pathEnv ?? '').split(':').some((entry) => plain(entry) === plain(dir))
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

/** Appends the whole text or nothing. Half a line would cause an error at every start of the shell. */
function appendWhole(file: string, text: string): void {
  const handle = openSync(file, 'a')
  const { size } = fstatSync(handle)
  try {
    appendFileSync(handle, text)
  } catch (error) {
    ftruncateSync(handle, size)
    throw error
  } finally {
    closeSync(handle)
  }
}

export function addToUnixShellPath(dir: string, env: Environment, home: string, platform: string): PathOutcome {
  const { file, form } = shellRcFor(env.SHELL, platform, home, env)
  try {
    if (/[\r\n]/.test(dir)) throw new Error('a line of a start-up file cannot hold this folder')
    if (form === 'fish') {
      writeAtomic(file, fishFile(dir))
      return { status: 'added', file }
    }
    if (readIfThere(file).includes(PATH_BLOCK_START)) return { status: 'present', file }
    appendWhole(file, pathBlock(dir))
    return { status: 'added', file }
  } catch {
    return { status: 'failed', file, detail: `${file} n’a pas pu être modifié.` }
  }
}

import { HELP_URL } from '../config.ts'
import { type JsonRecord, recordOf } from '../core/json.ts'

/** What the application knows about Kivo CLI: minimum versions of its features, its arguments and its output. */

/** The help page about installing and using Kivo CLI. */
export const KIVO_INSTALL_URL = new URL('/kivo-cli', HELP_URL).href

/** The oldest agent that accepts `--workspace` in protocol mode. Older ones need an extra command before the start. */
export const MIN_ACP_WORKSPACE_VERSION = '0.4.1'
/** The oldest agent that supports the unrestricted mode and can lock it again. */
export const MIN_UNRESTRICTED_VERSION = '0.6.7'

export type KivoAccountStatus =
  | { state: 'error' }
  | { state: 'signed-out'; version: string }
  | {
      state: 'ready'
      version: string
      /** The workspace's name and plan, or an empty text. */
      workspace: string
      /** What the account may do with the agent, or an empty text. */
      access: string
      email?: string
      userId?: string
      cliStatus?: string
    }

/** Returns the command line arguments that start the agent in protocol mode. */
export function acpArgs(workspaceId?: string, allowUnrestricted = false): string[] {
  return [
    'acp',
    '--pin-folder',
    ...(workspaceId ? ['--workspace', workspaceId] : []),
    ...(allowUnrestricted ? ['--allow-unrestricted'] : []),
  ]
}

/** Removes colours, window titles and other terminal control codes. Tabs and line feeds stay. */
export function plainText(text: string): string {
  return text
    .replace(/\x1b\[[\d;?]*[A-Za-z]/g, '')
    .replace(/\x1b\][^\x07]*\x07/g, '')
    .replace(/[\0-\x08\x0b-\x1f\x7f]/g, '')
}

function linesOf(text: string): string[] {
  return plainText(text)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line !== '')
}

/** Returns true for a line that the agent writes for the application. The person never sees it. */
export function isMachineLine(line: string): boolean {
  return /^KIVO_[A-Z][A-Z_]*(?:\s|$)/.test(plainText(line).trim())
}

export function parseVersion(output: string): string | null {
  return /Kivo CLI\s+v?(\d+\.\d+\.\d+(?:[-+][\w.]+)?)/.exec(plainText(output))?.[1] ?? null
}

/** Compares two versions by their numbers. A pre-release counts as the release that it prepares. */
export function versionAtLeast(version: string, min: string): boolean {
  const own = version.split(/[.-]/).map(leadingNumber)
  const wanted = min.split('.').map(leadingNumber)
  for (const place of [0, 1, 2]) {
    const { [place]: ours = 0 } = own
    const { [place]: theirs = 0 } = wanted
    if (Number.isNaN(ours)) return false
    if (ours !== theirs) return ours > theirs
  }
  return true
}

function leadingNumber(part: string): number {
  return Number(/^\d+/.exec(part)?.[0] ?? Number.NaN)
}

const NEEDS_LOGIN_LINE = /^KIVO_NEEDS_LOGIN(?:\s|$)/

function isEmail(text: string): boolean {
  return text.length <= 254 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)
}

/** Parses the account status that older agents print as plain text. `output` is everything that the agent printed. */
export function parseWhoami(version: string, exitCode: number | null, output: string): KivoAccountStatus {
  const lines = linesOf(output)
  const signedOut = /^Non connecté|refuse cette session|expirée/i
  if (lines.some((line) => NEEDS_LOGIN_LINE.test(line) || signedOut.test(line))) return { state: 'signed-out', version }

  const connected = lines.find((line) => /^Connecté(?:\s|·|$)/.test(line))
  if (connected === undefined || exitCode !== 0) return { state: 'error' }

  const workspaceLine = lines.find((line) => /^Workspace\s*·/.test(line)) ?? ''
  const [, name = '', plan = '', ...rights] = piecesOf(workspaceLine)
  const access = rights.length > 0 ? rights.join(' · ') : plan.slice(0, 40)
  const email = piecesOf(connected).find(isEmail)
  return {
    state: 'ready',
    version,
    workspace: workspaceText(name.slice(0, 80), plan.slice(0, 40)),
    access: access.replace(/^\P{L}+/u, '').slice(0, 80),
    ...(email === undefined ? {} : { email: email.toLowerCase() }),
  }
}

function piecesOf(line: string): string[] {
  return line.split('·').map((piece) => piece.trim())
}

function workspaceText(name: string, plan: string): string {
  return name && plan ? `${name} · ${plan}` : name
}

/** Parses the account status that recent agents print as JSON. Returns null when no line holds one. */
export function parseWhoamiJson(version: string, output: string): KivoAccountStatus | null {
  const account = linesOf(output)
    .reverse()
    .map(readAccountLine)
    .find((line) => line !== undefined)
  if (!account) return null
  if (!account.signedIn) return { state: 'signed-out', version }

  const workspace = recordOf(account.workspace)
  const email = field(account.email, 254)
  const userId = field(account.userId, 128, /^[\w.:-]+$/)
  const cliStatus = field(account.cliStatus, 40, /^[a-z_]+$/)
  return {
    state: 'ready',
    version,
    workspace: workspaceText(field(workspace.name, 80), field(workspace.plan, 40)),
    access: cliStatus,
    ...(isEmail(email) ? { email: email.toLowerCase() } : {}),
    ...(userId ? { userId } : {}),
    ...(cliStatus ? { cliStatus } : {}),
  }
}

function readAccountLine(line: string): JsonRecord | undefined {
  if (!line.startsWith('{')) return undefined
  try {
    const account: JsonRecord = JSON.parse(line)
    return typeof account.signedIn === 'boolean' ? account : undefined
  } catch {
    return undefined
  }
}

/** Returns a valid text from the account record, or an empty text. */
function field(value: unknown, max: number, pattern = /^/): string {
  if (typeof value !== 'string' || value.length > max || /[\0-\x1f]/.test(value)) return ''
  return pattern.test(value) ? value : ''
}

/** Matches stack traces and source excerpts, which only help the agent's developers. */
const TRACE_LINE = /^at\s|^\^|node_modules|\.[cm]?[jt]sx?:\d/
const STATUS_GLYPHS = /^(?:[!✗✘×⚠✓✔›>•*]\ufe0f?\s*)+/u

/** Returns the last lines that a failed agent printed, cleaned up for the person. */
export function launcherMessage(stderr: string): string {
  return linesOf(stderr)
    .filter((line) => !TRACE_LINE.test(line) && !isMachineLine(line))
    .map((line) => line.replace(STATUS_GLYPHS, '').trim())
    .filter((line) => line !== '')
    .slice(-4)
    .join('\n')
    .slice(0, 600)
}

/** Returns true when the workspace that is open on the site belongs to another account than the agent's. */
export function isWorkspaceAccountRefusal(stderr: string): boolean {
  return /n[’']est pas l[’']un des v[ôo]tres|is not one of yours/i.test(plainText(stderr))
}

/** Returns why the agent requests a sign-in, or null when it prints no such request. */
export function loginReason(stderr: string): string | null {
  const line = linesOf(stderr).find((candidate) => NEEDS_LOGIN_LINE.test(candidate))
  if (line === undefined) return null
  const [, word = 'login_required'] = line.split(/\s+/)
  return /^[a-z_]{1,40}$/.test(word) ? word : 'other'
}

/** The phrases with which older agents ask for a sign-in. */
const OLDER_LOGIN_PHRASES = /Connexion Kivo AI requise|kivo login|Session Kivo AI expirée|refuse cette session/i

export function needsLogin(stderr: string): boolean {
  return loginReason(stderr) !== null || OLDER_LOGIN_PHRASES.test(plainText(stderr))
}

/** Returns the path of the person's own instructions file, as the agent resolves it in this environment. */
export function kivoPersonalInstructions(
  env: Readonly<Record<string, string | undefined>>,
  platform: string,
  systemHome: string,
  join: (...parts: string[]) => string,
): string {
  const home = (platform === 'win32' ? env.USERPROFILE : env.HOME) || systemHome
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'kivo', 'AGENTS.md')
}

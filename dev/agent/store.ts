/*
 * Keeps the account, version, sessions and folder settings as small JSON files under one root
 * folder. Nothing is cached: every call reads or replaces a file, so several agents at once see
 * each other's changes. A value that can't be read falls back to a default given by the caller,
 * and callers change a record by writing it back whole.
 */
import { createHash, randomBytes } from 'node:crypto'
import { globSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

/** The folder for everything that the agent stores. Each test can choose its own. */
const ROOT = process.env.KIVO_DATA_DIR || join(homedir(), '.local', 'share', 'kivo-dev-agent')

export const MODES = ['ask', 'edits', 'auto', 'unrestricted'] as const
export type Mode = (typeof MODES)[number]

export const LEVELS = ['off', 'detect', 'secrets', 'redact', 'strict'] as const
export type Level = (typeof LEVELS)[number]

export interface Account {
  signedIn: boolean
  email?: string
  userId?: string
  cliStatus?: string
  workspace?: { name: string; plan: string }
}

export interface Session {
  sessionId: string
  cwd: string
  /**
   * Null until the first prompt gives the session its title.
   */
  title: string | null
  updatedAt: string
  archived: boolean
  mode: Mode
  messages: { from: 'user' | 'agent'; text: string }[]
}

/** The settings for all later sessions of a folder. */
export interface FolderSettings {
  /**
   * The mode for new sessions of the folder, or null if none is kept.
   */
  keptMode: Mode | null
  blur: Level | null
}

const DEMO_ACCOUNT: Account = {
  signedIn: true,
  email: 'camille@kivoai.example',
  userId: 'u_camille',
  cliStatus: 'active',
  workspace: { name: 'Atelier', plan: 'Pro' },
}

/**
 * A missing, unreadable or malformed file gives `otherwise`. The content itself is not checked
 * against `T`.
 */
function read<T>(name: string, otherwise: T): T {
  try {
    return JSON.parse(readFileSync(join(ROOT, name), 'utf8'))
  } catch {
    return otherwise
  }
}

/** Replaces a file by an atomic rename, because another agent may be reading it. */
function write(name: string, value: unknown): void {
  const file = join(ROOT, name)
  mkdirSync(dirname(file), { recursive: true })
  // The random ending keeps two writers from sharing a draft. It also means the name doesn't end
  // in `.json`, so `names` skips drafts.
  const draft = `${file}.${randomBytes(4).toString('hex')}`
  writeFileSync(draft, JSON.stringify(value, null, 2))
  renameSync(draft, file)
}

/**
 * The paths are relative to the root, as `read` and `write` expect them.
 */
function names(folder: string): string[] {
  return globSync(`${folder}/*.json`, { cwd: ROOT })
}

/**
 * Hashing turns any path into a file name of fixed length without separators. The same folder must
 * always be given with the same spelling.
 */
function folderFile(cwd: string): string {
  return `folders/${createHash('sha256').update(cwd).digest('hex').slice(0, 24)}.json`
}

export const store = {
  // `signedOut` matters only while no account file exists. After `signIn` or `signOut`, the file
  // decides.
  account: (signedOut: boolean): Account => read('account.json', signedOut ? { signedIn: false } : DEMO_ACCOUNT),
  signIn: (email = DEMO_ACCOUNT.email) => write('account.json', { ...DEMO_ACCOUNT, email }),
  signOut: () => write('account.json', { signedIn: false }),

  version: (): string | null => read('version.json', null),
  setVersion: (version: string) => write('version.json', version),

  folder: (cwd: string): FolderSettings => read(folderFile(cwd), { keptMode: null, blur: null }),
  saveFolder: (cwd: string, settings: FolderSettings) => write(folderFile(cwd), settings),
  /** Ends the unrestricted mode in all folders that kept it, and returns their number. */
  lockFolders(): number {
    // A file that disappears after the listing reads as null and is passed over.
    const unlocked = names('folders').filter(
      (name) => read<FolderSettings | null>(name, null)?.keptMode === 'unrestricted',
    )
    for (const name of unlocked) write(name, { ...read(name, {}), keptMode: 'auto' })
    return unlocked.length
  },

  // Only letters, digits, `_` and `-` are accepted, so an id such as `../account` gives null and
  // can't lead out of the folder.
  session: (id: string): Session | null => (/^[\w-]+$/.test(id) ? read(`sessions/${id}.json`, null) : null),
  // Newest first. ISO times in UTC sort correctly as text, and unreadable files are left out.
  sessions: (cwd: string): Session[] =>
    names('sessions')
      .flatMap((name) => read<Session | null>(name, null) ?? [])
      .filter((session) => session.cwd === cwd)
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt)),
  saveSession: (session: Session) => write(`sessions/${session.sessionId}.json`, session),
  // With `force`, removing a session that is already gone is no error.
  removeSession: (id: string) => rmSync(join(ROOT, 'sessions', `${id}.json`), { force: true }),

  /** Returns the folder for removed files, from which they can be restored. */
  trash: (cwd: string) => join(ROOT, 'trash', folderFile(cwd).slice('folders/'.length, -'.json'.length)),
}

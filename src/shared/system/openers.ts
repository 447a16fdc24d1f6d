/*
 * Builds the file paths and arguments for opening a folder in an editor or a terminal, and for
 * showing the trash, without starting anything or touching the disk itself. Editor candidates are
 * returned as a full list for the caller to check, while terminalCommand picks the first entry
 * that the caller's exists function accepts. Both rely on list order as the order of preference.
 * The Windows folder lookup is shared by the terminal and trash code.
 */
import { PREFERRED_EDITORS, type PreferredEditor } from '../core/settings.ts'

/** The other programs that can open a folder: editors and terminals, with their possible locations and arguments. */

type Environment = Readonly<Record<string, string | undefined>>

export type EditorName = Exclude<PreferredEditor, 'auto'>

export interface EditorCandidate {
  readonly name: EditorName
  readonly file: string
}

/**
 * The folder name differs between a per-user install (own) and one for all users (shared): Cursor
 * uses a lower-case name in the first and a capital in the second.
 */
const WINDOWS_EDITORS = {
  vscode: { own: 'Microsoft VS Code', shared: 'Microsoft VS Code', program: 'Code.exe' },
  cursor: { own: 'cursor', shared: 'Cursor', program: 'Cursor.exe' },
} as const
/**
 * Each pair holds the name of the app bundle and that of the command-line program inside it.
 */
const MAC_EDITORS = { vscode: ['Visual Studio Code', 'code'], cursor: ['Cursor', 'cursor'] } as const
const LINUX_EDITORS = { vscode: 'code', cursor: 'cursor' } as const

/**
 * Lists one editor's possible files on one platform. A platform other than win32 and darwin gets
 * the Linux paths.
 */
function editorPlaces(name: EditorName, platform: string, env: Environment, home: string): string[] {
  if (platform === 'win32') {
    const { own, shared, program } = WINDOWS_EDITORS[name]
    // An empty variable counts as missing too, which avoids a path that starts at the root of the
    // drive.
    const local = env.LOCALAPPDATA || `${home}\\AppData\\Local`
    // Unset or empty folders are dropped, so with neither variable set only the per-user path
    // remains.
    const forAll = [env.ProgramFiles, env['ProgramFiles(x86)']].flatMap((folder) => folder || [])
    return [`${local}\\Programs\\${own}\\${program}`, ...forAll.map((folder) => `${folder}\\${shared}\\${program}`)]
  }
  if (platform === 'darwin') {
    const [app, program] = MAC_EDITORS[name]
    // The empty root gives the system-wide /Applications, which comes before the one in the home
    // folder.
    return ['', home].map((root) => `${root}/Applications/${app}.app/Contents/Resources/app/bin/${program}`)
  }
  const program = LINUX_EDITORS[name]
  const folders = ['/usr/bin', '/usr/local/bin', ...(name === 'vscode' ? ['/snap/bin'] : []), `${home}/.local/bin`]
  return folders.map((folder) => `${folder}/${program}`)
}

/** Returns the paths where an editor may be installed, the most likely one first. */
export function editorCandidates(platform: string, env: Environment, home: string): EditorCandidate[] {
  // 'auto' is a preference and not a program. The other names keep their order from
  // PREFERRED_EDITORS, which decides whose paths come first.
  const names = PREFERRED_EDITORS.filter((name) => name !== 'auto')
  return names.flatMap((name) => editorPlaces(name, platform, env, home).map((file) => ({ name, file })))
}

export type TerminalKind = 'windows-terminal' | 'powershell' | 'terminal' | 'linux-terminal'

/** A command that opens a terminal. It runs in the folder and, where that is not enough, gets it as an argument. */
interface TerminalCommand {
  readonly kind: TerminalKind
  readonly file: string
  readonly args: readonly string[]
}

function windowsFolder({ SystemRoot, windir }: Environment): string {
  return SystemRoot || windir || 'C:\\Windows'
}

/**
 * Puts Windows Terminal first, then PowerShell 7, then the PowerShell that lives in the Windows
 * folder.
 */
function windowsTerminals(dir: string, env: Environment): TerminalCommand[] {
  const { LOCALAPPDATA, ProgramFiles, ProgramW6432 } = env
  const shells = [
    ...[ProgramFiles, ProgramW6432].flatMap((folder) => (folder ? `${folder}\\PowerShell\\7\\pwsh.exe` : [])),
    `${windowsFolder(env)}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`,
  ]
  // These arguments don't carry the folder, so the shell opens there only if the process is
  // started with it as its working directory. -NoExit keeps the window open.
  const inShell = shells.map((file) => ({ kind: 'powershell', file, args: ['-NoExit', '-NoLogo'] }) as const)
  // Windows Terminal treats the text after a semicolon as a second command.
  if (!LOCALAPPDATA || dir.includes(';')) return inShell
  const file = `${LOCALAPPDATA}\\Microsoft\\WindowsApps\\wt.exe`
  return [{ kind: 'windows-terminal', file, args: ['-d', dir] }, ...inShell]
}

/**
 * The order is the order of preference. Each entry builds its own arguments because the option for
 * the folder differs by program; those that return an empty list depend on the working directory
 * of the process.
 */
const LINUX_TERMINALS: readonly (readonly [program: string, args: (dir: string) => string[]])[] = [
  ['x-terminal-emulator', () => []],
  ['ptyxis', (dir) => ['--new-window', `--working-directory=${dir}`]],
  ['gnome-terminal', (dir) => [`--working-directory=${dir}`]],
  ['konsole', (dir) => ['--workdir', dir]],
  ['xfce4-terminal', (dir) => [`--working-directory=${dir}`]],
  ['kitty', (dir) => ['--directory', dir]],
  ['alacritty', (dir) => ['--working-directory', dir]],
  ['xterm', () => []],
]

function terminals(platform: string, dir: string, env: Environment): TerminalCommand[] {
  if (platform === 'win32') return windowsTerminals(dir, env)
  if (platform === 'darwin') return [{ kind: 'terminal', file: '/usr/bin/open', args: ['-a', 'Terminal', dir] }]
  // Every entry is looked for in /usr/bin only, so a terminal installed elsewhere is not found.
  return LINUX_TERMINALS.map(([program, args]) => ({
    kind: 'linux-terminal',
    file: `/usr/bin/${program}`,
    args: args(dir),
  }))
}

/** Returns the first terminal that is installed, in order of preference. */
export function terminalCommand(
  platform: string,
  dir: string,
  env: Environment,
  exists: (file: string) => boolean,
): TerminalCommand | null {
  // The result is null when no candidate exists, and the caller has to handle that case.
  return terminals(platform, dir, env).find(({ file }) => exists(file)) ?? null
}

type TrashOpener =
  | { readonly kind: 'path'; readonly path: string }
  /** The commands are tried in order until one starts. */
  | { readonly kind: 'spawn'; readonly commands: readonly (readonly [file: string, ...args: string[]])[] }

/** Returns how to open the system's trash. */
export function trashOpener(platform: string, env: Environment, home: string): TrashOpener {
  // On macOS the trash is a folder that can be opened by its path, so no command is needed.
  if (platform === 'darwin') return { kind: 'path', path: `${home}/.Trash` }
  if (platform === 'win32') {
    return { kind: 'spawn', commands: [[`${windowsFolder(env)}\\explorer.exe`, 'shell:RecycleBinFolder']] }
  }
  const place = 'trash:///'
  return {
    kind: 'spawn',
    commands: [
      ['gio', 'open', place],
      ['xdg-open', place],
    ],
  }
}

import { lstatSync } from 'node:fs'
import { extname } from 'node:path'
import {
  type EditorCandidate,
  type EditorName,
  editorCandidates,
  type TerminalKind,
  terminalCommand,
  trashOpener,
} from '../../shared/system/openers.ts'
import { type Environment, isFile } from '../core/findPrograms.ts'
import { log } from '../core/log.ts'
import type { SettingsStore } from '../core/settingsStore.ts'
import type { Platform } from './platform.ts'

/** Returns true when there is a program. Those from the Windows Store are links that only Windows can follow. */
export function isProgram(file: string, platform: NodeJS.Platform): boolean {
  if (isFile(file)) return true
  if (platform !== 'win32') return false
  return lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() === true
}

export interface OpenersDeps extends Pick<Platform, 'openPath'> {
  readonly platform: NodeJS.Platform
  readonly env: Environment
  readonly home: string
  readonly settings: Pick<SettingsStore, 'get'>
  isProgram(file: string): boolean
  /** Starts a program that runs on when the application ends. Rejects when it can't start. */
  start(file: string, args: readonly string[], cwd: string): Promise<void>
  /** Starts a Windows console program, which needs its own window. */
  startInConsole(file: string, args: readonly string[], cwd: string): Promise<void>
  /** Selects the folder in its parent folder, without opening it. */
  showItemInFolder(path: string): void
}

/**
 * Opens folders in the person's other programs. They are looked up on the disk each time, and their end is not awaited.
 * Only a terminal starts in the folder itself, because Windows can't rename a folder in which a program was started.
 */
export class Openers {
  readonly #deps: OpenersDeps

  constructor(deps: OpenersDeps) {
    this.#deps = deps
  }

  #editors(): EditorCandidate[] {
    const { platform, env, home, isProgram } = this.#deps
    return editorCandidates(platform, env, home).filter(({ file }) => isProgram(file))
  }

  availableEditors(): EditorName[] {
    return [...new Set(this.#editors().map(({ name }) => name))]
  }

  async revealFolder(dir: string): Promise<void> {
    // macOS would start a folder whose name looks like that of a program.
    if (this.#deps.platform === 'darwin' && extname(dir) !== '') {
      this.#deps.showItemInFolder(dir)
      return
    }
    const problem = await this.#deps.openPath(dir)
    if (problem) log.warn('Code : dossier non ouvert', problem)
  }

  /** Opens the folder in the preferred editor, otherwise in another one, otherwise in the file manager. */
  async openInEditor(dir: string): Promise<EditorName | 'files'> {
    const { home, settings, start } = this.#deps
    const found = this.#editors()
    const { preferredEditor } = settings.get()
    const editor = found.find(({ name }) => name === preferredEditor) ?? found[0]
    if (editor && (await this.#started('éditeur', editor.name, () => start(editor.file, [dir], home)))) {
      log.info('Code : dossier ouvert dans l’éditeur', editor.name)
      return editor.name
    }
    void this.revealFolder(dir)
    return 'files'
  }

  async openTerminal(dir: string): Promise<TerminalKind | null> {
    const { platform, env, isProgram, start, startInConsole } = this.#deps
    const terminal = terminalCommand(platform, dir, env, isProgram)
    if (!terminal) {
      log.warn('Code : aucun terminal trouvé')
      return null
    }
    const { kind, file, args } = terminal
    const run = kind === 'powershell' ? startInConsole : start
    if (!(await this.#started('terminal', kind, () => run(file, args, dir)))) return null
    log.info('Code : terminal ouvert', kind)
    return kind
  }

  /** Shows the system's trash. Returns false when no program could. */
  async openTrash(): Promise<boolean> {
    const { platform, env, home, openPath, start } = this.#deps
    const opener = trashOpener(platform, env, home)
    if (opener.kind === 'path') return (await openPath(opener.path)) === ''
    for (const [file, ...args] of opener.commands) {
      if (await this.#started('corbeille', file, () => start(file, args, home))) return true
    }
    return false
  }

  async #started(what: string, name: string, start: () => Promise<void>): Promise<boolean> {
    try {
      await start()
      return true
    } catch (error) {
      log.warn(`${what} : lancement en échec`, name, (error as NodeJS.ErrnoException).code)
      return false
    }
  }
}

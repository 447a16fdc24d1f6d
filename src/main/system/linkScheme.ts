/*
 * Registers the application as the handler of its link scheme. A packaged AppImage writes its own
 * desktop entry and makes it the default through `xdg-mime`, other packaged builds leave this to
 * Electron, and a development run registers only when an environment variable asks for it.
 * Failures are logged, not passed to the caller.
 */
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { app } from 'electron'

import { PROTOCOL } from '../../shared/config.ts'
import { alongPath, isFile } from '../core/findPrograms.ts'
import { log } from '../core/log.ts'
import { runProgram } from '../core/runProgram.ts'
import { desktopIconFile, LINK_HANDLER_NAME, linkHandlerEntry, linkHandlerFile, writeEntry } from './desktopEntry.ts'
import { ownAppImage } from './launcher.ts'

const LIMITS = { timeoutMs: 10_000, maxBytes: 65_536 }

/** Makes the system open the application's own links with it. Without them, no sign-in in the browser can return. */
export async function registerLinkScheme(icon: string): Promise<void> {
  try {
    if (app.isPackaged) {
      const image = process.platform === 'linux' ? ownAppImage() : undefined
      if (image) await registerAppImage(image, icon)
      else app.setAsDefaultProtocolClient(PROTOCOL)
      return
    }
    const script = process.argv[1]
    if (process.env.KIVOAI_REGISTER_PROTOCOL !== '1' || !script) return
    // In development the executable is Electron itself, so it needs the script as an argument. The
    // path is made absolute because a link may start it from another folder.
    app.setAsDefaultProtocolClient(PROTOCOL, process.execPath, [resolve(script)])
  } catch (error) {
    log.warn('lien kivoai:// non enregistré', error)
  }
}

async function registerAppImage(image: string, icon: string): Promise<void> {
  writeEntry(desktopIconFile(), readFileSync(icon))
  // This must exist before `xdg-mime` runs, which gets only the entry's name.
  writeEntry(linkHandlerFile(), linkHandlerEntry(image, desktopIconFile()))
  const program = alongPath('xdg-mime', process.env, process.platform).find(isFile)
  const args = ['default', LINK_HANDLER_NAME, `x-scheme-handler/${PROTOCOL}`]
  // `null` stands for a missing `xdg-mime` and ends in the same warning as a failed run.
  const code = program ? (await runProgram(program, args, LIMITS)).code : null
  if (code !== 0) log.warn('lien kivoai:// non enregistré', 'xdg-mime', code)
}

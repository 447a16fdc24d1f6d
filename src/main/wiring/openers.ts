/*
 * Supplies the code that opens files and folders in other programs with the platform, the
 * environment, the home folder and the functions that start programs.
 */
import { homedir } from 'node:os'
import { shell } from 'electron'

import type { AppContext } from '../application.ts'
import { startInConsole, startProgram } from '../core/startProgram.ts'
import { isProgram, type OpenersDeps } from '../system/openers.ts'
import type { Platform } from '../system/platform.ts'

export function openersDeps({ settings }: AppContext, platform: Platform): OpenersDeps {
  return {
    platform: process.platform,
    env: process.env,
    home: homedir(),
    settings,
    // Fixes the platform, so that callers pass only the file.
    isProgram: (file) => isProgram(file, process.platform),
    start: startProgram,
    startInConsole,
    openPath: platform.openPath,
    showItemInFolder: (path) => shell.showItemInFolder(path),
  }
}

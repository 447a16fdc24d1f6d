import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'

const SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'

/** Whether the system lets the application record the screen. If not, the person is told how to allow it. */
export async function mayRecordScreen(
  { context: { lang }, platform }: Application,
  parent: Parameters<Application['platform']['showQuestion']>[0],
): Promise<boolean> {
  if (platform.seesScreen()) return true
  // macOS lists an application in its settings only after the application has requested access.
  await platform.askForScreen()
  const question = confirmOptions(
    t(lang, 'capture.permissionTitle'),
    t(lang, 'capture.permissionBody'),
    t(lang, 'capture.openSettings'),
    t(lang, 'common.cancel'),
  )
  const answer = await platform.showQuestion(parent, { ...question, type: 'info', defaultId: 0 })
  if (answer === 0) {
    platform.openBrowser(SETTINGS).catch((error) => log.warn('réglages du système non ouverts', error))
  }
  return false
}

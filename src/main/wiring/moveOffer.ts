/*
 * Offers once per start to move the application to the Applications folder. A delayed timer asks
 * the question, and the move runs only after a yes.
 */
import { app, dialog } from 'electron'

import { PRODUCT_NAME } from '../../shared/config.ts'
import { t } from '../../shared/texts/messages.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'
import type { Slots } from '../slots.ts'
import { askNative } from './native.ts'

const OFFER_AFTER_MS = 3000

/** On macOS an application that runs from elsewhere than Applications can't update itself, so it offers to move there. */
export function offerToMove(slots: Slots): void {
  // The platform test must come first, because `isInApplicationsFolder` exists only on macOS.
  const isElsewhere = process.platform === 'darwin' && slots.basis.installed && !app.isInApplicationsFolder()
  if (!isElsewhere || process.env.KIVOAI_DESKTOP_TEST === '1') return
  // `unref` keeps the waiting timer from holding the process open.
  setTimeout(() => {
    offer(slots).catch((error) => log.warn('déplacement dans Applications en échec', error))
  }, OFFER_AFTER_MS).unref()
}

async function offer(slots: Slots): Promise<void> {
  const { lang } = slots.basis
  const question = confirmOptions(
    t(lang, 'confirm.moveToApplicationsTitle'),
    t(lang, 'confirm.moveToApplicationsBody'),
    t(lang, 'confirm.moveToApplicationsOk'),
    t(lang, 'confirm.notNow'),
  )
  // Any answer but the first button leaves the application where it is.
  if (!(await askNative(slots, undefined, question))) return
  log.info('déplacement dans Applications demandé')
  try {
    // After a successful move Electron quits and relaunches the application, so no later step can
    // be relied on. A false result is only logged, while an error is also shown to the person.
    if (!app.moveToApplicationsFolder()) log.warn('déplacement dans Applications : non fait')
  } catch (error) {
    log.warn('déplacement dans Applications en échec', error)
    await dialog.showMessageBox({
      type: 'warning',
      title: PRODUCT_NAME,
      message: t(lang, 'confirm.moveFailedTitle'),
      detail: t(lang, 'confirm.moveFailedBody'),
      buttons: [t(lang, 'common.ok')],
      noLink: true,
    })
  }
}

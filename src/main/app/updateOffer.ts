/*
 * Tells the person about updates in two ways: one spreads a version that is ready to the windows,
 * the menus and a notification, the other asks the updater on request and shows the outcome in one
 * message box. Both work through the application record and keep no state.
 */
import { PRODUCT_NAME } from '../../shared/config.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

/** Announces an update that is ready in the title strips, the menus and a notification. */
export function announceUpdate(application: Application, version: string): void {
  const { context, lifecycle, menus, notifications, windows } = application
  const { lang } = context
  for (const window of windows.all) window.strip.setUpdateReady(version)
  menus.refresh()
  notifications.notice({
    title: t(lang, 'notify.updateReady'),
    body: t(lang, 'notify.updateReadyBody', { version }),
    onClick: () => lifecycle.installUpdate(),
  })
}

/** Checks for an update on the person's request, and shows the result. */
export async function checkForUpdates({ context, platform, updater, windows }: Application): Promise<void> {
  const { appVersion, lang } = context
  const check = await updater.check(true)
  // Without an available update, the texts name the running version.
  const version = check.result === 'available' ? check.version : appVersion
  const texts = {
    disabled: () => [t(lang, 'update.unavailable'), ''],
    none: () => [t(lang, 'update.none'), t(lang, 'update.noneDetail', { version })],
    error: () => [t(lang, 'update.error'), t(lang, 'update.errorDetail')],
    available: () => [t(lang, 'update.available'), t(lang, 'update.availableDetail', { version })],
    waits: () => [t(lang, 'update.waits'), t(lang, 'update.waitsDetail', { version })],
  }
  // An available version whose `comes` is false is shown with the `waits` texts, and with the
  // `available` texts otherwise. The table holds functions, so only the chosen texts are looked
  // up.
  const [message = '', detail = ''] = texts[check.result === 'available' && !check.comes ? 'waits' : check.result]()
  await platform.showQuestion(windows.current()?.win, {
    type: 'info',
    title: PRODUCT_NAME,
    message,
    detail,
    buttons: ['OK'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  })
}

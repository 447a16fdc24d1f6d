import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

/** Tells the person what the system could not open. Without a browser or a mail program a click would do nothing. */
export function tellNotOpened({ context: { lang }, notifications, platform }: Application): void {
  let closeLast = () => {}
  platform.onNotOpened((target) => {
    // A page can open many addresses: their notices would pile up.
    closeLast()
    closeLast = notifications.notice({
      title: t(lang, 'notify.notOpened'),
      // The subject of a mail says nothing about where it goes.
      body: t(lang, 'notify.notOpenedBody', { target: target.replace(/^mailto:([^?]*).*/, '$1') }),
      always: true,
    })
  })
}

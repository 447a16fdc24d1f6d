import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'

/** Notifies the person when the system can't open an address, for example without a browser or a mail program. */
export function tellNotOpened({ context: { lang }, notifications, platform }: Application): void {
  let closeLast = () => {}
  platform.onNotOpened((target) => {
    // A page can open many addresses, so only the last notice is kept.
    closeLast()
    closeLast = notifications.notice({
      title: t(lang, 'notify.notOpened'),
      // The notice names only the recipient of a mail, not its subject.
      body: t(lang, 'notify.notOpenedBody', { target: target.replace(/^mailto:([^?]*).*/, '$1') }),
      always: true,
    })
  })
}

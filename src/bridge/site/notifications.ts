/*
 * Answers the page's notification calls from one shared switch, `isOn`, which starts with the
 * configured value and follows the settings messages. The members are `local`, so the page gets an
 * id or a permission at once, without waiting for the main process.
 */
import { SITE } from '../../shared/channels.ts'
import { isRecord, recordOf } from '../../shared/core/json.ts'
import type { Line } from './host.ts'
import { type Family, follow, local } from './members.ts'

const asText = (value: unknown) => (value === undefined || value === null ? '' : String(value))

function newId(): string {
  // `crypto.randomUUID` exists only in secure contexts. The fallback puts the time before ten
  // random base-36 digits: 0.5 gives 18, written "i".
  try {
    return crypto.randomUUID().replaceAll('-', '')
  } catch {
    const digits = Array.from({ length: 10 }, () => Math.floor(Math.random() * 36).toString(36))
    return Date.now().toString(36) + digits.join('')
  }
}

/** Returns the functions behind the page's notifications. The application shows them unless they are turned off. */
export function notificationFamily(switchedOn: boolean, line: Line): Family {
  let isOn = switchedOn
  line.on(SITE.settings, (_event, settings) => {
    if (isRecord(settings) && typeof settings.notifications === 'boolean') isOn = settings.notifications
  })

  function notify(request: unknown): string {
    // The empty id tells the caller that nothing was sent. Closing isn't tied to the switch, so a
    // notification shown earlier can still be closed.
    if (!isOn) return ''
    const { title, body, tag, silent, url } = recordOf(request)
    const id = newId()
    line.send(SITE.notify, {
      id,
      title: asText(title),
      body: asText(body),
      tag: asText(tag),
      silent: silent === true,
      url: typeof url === 'string' ? url : '',
    })
    return id
  }

  return {
    notify: local(notify),
    closeNotification: local((id) => {
      if (typeof id === 'string') line.send(SITE.notifyClose, { id })
      return undefined
    }),
    permission: local(() => (isOn ? 'granted' : 'denied')),
    onEvent: follow(SITE.notificationEvent, (event) =>
      isRecord(event) && typeof event.id === 'string' && typeof event.type === 'string'
        ? [event.id, event.type]
        : undefined,
    ),
  }
}

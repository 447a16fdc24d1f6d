import { readMembers } from '../../shared/core/payload.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { BridgeError, type Check, refused, type SiteMessage } from './ipc.ts'

export type Checks = ReturnType<typeof checksOf>

/** Returns the checks for the routes: which page may send a request, and what the person must have done for it. */
export function checksOf({ captureFlow, context, gestures, pages }: Application) {
  const refuse = (code: string, key: MessageKey) => new BridgeError(code, t(context.lang, key))
  const require = (holds: (owner: number) => boolean, refusal: (message: SiteMessage) => BridgeError): Check => {
    return (message) => {
      if (!holds(message.owner)) throw refusal(message)
    }
  }
  const outsideCode = ({ channel }: SiteMessage) => {
    log.warn('Code : appel refusé hors de la page Code', channel)
    return refuse('refused', 'code.onlyCodePage')
  }

  return {
    /** Accepts any page of the site in a main window. */
    mainWindow: require((owner) => pages.isInMainWindow(owner), refused),
    /** Accepts the Code page of a main window. */
    codePage: require((owner) => pages.showsCode(owner), outsideCode),
    /**
     * Accepts any page in a main window, because one that has left the Code page may still end what it started there.
     */
    pageOfCode: require((owner) => pages.isInMainWindow(owner), outsideCode),
    /** Accepts the page with this application's settings. */
    settingsPage: require((owner) => pages.showsSettings(owner), () => refuse('refused', 'settings.notHere')),

    /** Requires that the person acted in the page a moment ago. `key` is the text that tells them what to click. */
    clicked: (key?: MessageKey): Check =>
      require((owner) => gestures.recent(owner), () => (key ? refuse('gesture_required', key) : refused())),
    /** Requires a click that was not used for this purpose before. */
    clickedFor: (purpose: string, key: MessageKey, code = 'gesture_required'): Check =>
      require((owner) => gestures.take(owner, purpose), () => refuse(code, key)),
    /** Limits how often a page may open something. */
    mayOpen: require((owner) => pages.mayOpen(owner), refused),
    /** Requires that the person uses the page, because it may then bring a window to the front. */
    mayComeForward: require((owner) => pages.mayComeForward(owner), refused),
    /** Allows one capture at a time. After the person has cancelled one, the page needs a new gesture. */
    mayCapture: all(
      require(() => !captureFlow.busy, () => refuse('busy', 'capture.busy')),
      require((owner) => pages.mayComeForward(owner), refused),
      require((owner) => (gestures.lastAt(owner) ?? 0) >= captureFlow.cancelledAt, refused),
    ),
    mayStartAgent: require((owner) => pages.mayStartAgent(owner), () => {
      log.warn('onglet Code : trop de lancements de Kivo CLI pour cette page, refusé')
      return refuse('busy', 'code.tooManyStarts')
    }),
  }
}

/** Returns the members of a payload, for components that validate each value themselves. */
export const membersOf = (payload: unknown) => readMembers(payload) ?? {}

/** Combines several checks, which run in this order. */
export const all =
  (...checks: readonly Check[]): Check =>
  (message) => {
    for (const check of checks) check(message)
  }

/** Returns the value, or throws a `BridgeError` when there is none. */
export function found<Value>(value: Value | null | undefined, code: string, message: RefusalText): Value {
  if (value === null || value === undefined) throw new BridgeError(code, message)
  return value
}

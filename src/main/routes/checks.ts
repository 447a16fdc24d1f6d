import { readMembers } from '../../shared/core/payload.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { BridgeError, type Check, refused, type SiteMessage } from './ipc.ts'

export type Checks = ReturnType<typeof checksOf>

/** Who may send a request, and what the person must have done for it: the rows of the routes name these. */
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
    /** Any page of the site in a main window. */
    mainWindow: require((owner) => pages.isInMainWindow(owner), refused),
    /** The Code page of a main window. */
    codePage: require((owner) => pages.showsCode(owner), outsideCode),
    /** A page that has left the Code page may still end what it started there. */
    pageOfCode: require((owner) => pages.isInMainWindow(owner), outsideCode),
    /** The page with the settings of this application. */
    settingsPage: require((owner) => pages.showsSettings(owner), () => refuse('refused', 'settings.notHere')),

    /** The person acted in the page a moment ago. The text tells them what to click. */
    clicked: (key?: MessageKey): Check =>
      require((owner) => gestures.recent(owner), () => (key ? refuse('gesture_required', key) : refused())),
    /** One click serves once for each purpose. */
    clickedFor: (purpose: string, key: MessageKey, code = 'gesture_required'): Check =>
      require((owner) => gestures.take(owner, purpose), () => refuse(code, key)),
    /** The page may make something open now. */
    mayOpen: require((owner) => pages.mayOpen(owner), refused),
    /** The page may bring a window forward now. */
    mayComeForward: require((owner) => pages.mayComeForward(owner), refused),
    /** One picture of the screen at a time, and none any more for a page when the person has just turned one down. */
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

/** The members of a payload, for components that read each value themselves. */
export const membersOf = (payload: unknown) => readMembers(payload) ?? {}

/** What must hold one after the other. */
export const all =
  (...checks: readonly Check[]): Check =>
  (message) => {
    for (const check of checks) check(message)
  }

/** A value, or a refusal when there is none. */
export function found<Value>(value: Value | null | undefined, code: string, message: RefusalText): Value {
  if (value === null || value === undefined) throw new BridgeError(code, message)
  return value
}

import { readMembers } from '../../shared/core/payload.ts'
import { type MessageKey, t } from '../../shared/texts/messages.ts'
import type { RefusalText } from '../../shared/texts/refusals.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { BridgeError, type Check, type Message, refused } from './ipc.ts'

export type Checks = ReturnType<typeof checksOf>

/** Who may send a request, and what the person must have done for it: the rows of the routes name these. */
export function checksOf({ captureFlow, context, gestures, pages }: Application) {
  const refuse = (code: string, key: MessageKey) => new BridgeError(code, t(context.lang, key))
  const require = (holds: (sender: number) => boolean, refusal: (message: Message) => BridgeError): Check => {
    return (message) => {
      if (!holds(message.sender)) throw refusal(message)
    }
  }
  const outsideCode = ({ channel }: Message) => {
    log.warn('Code : appel refusé hors de la page Code', channel)
    return refuse('refused', 'code.onlyCodePage')
  }

  return {
    /** Any page of the site in a main window. */
    mainWindow: require((sender) => pages.isInMainWindow(sender), refused),
    /** The Code page of a main window. */
    codePage: require((sender) => pages.showsCode(sender), outsideCode),
    /** A page that has left the Code page may still end what it started there. */
    pageOfCode: require((sender) => pages.isInMainWindow(sender), outsideCode),
    /** The page with the settings of this application. */
    settingsPage: require((sender) => pages.showsSettings(sender), () => refuse('refused', 'settings.notHere')),

    /** The person acted in the page a moment ago. The text tells them what to click. */
    clicked: (key?: MessageKey): Check =>
      require((sender) => gestures.recent(sender), () => (key ? refuse('gesture_required', key) : refused())),
    /** One click serves once for each purpose. */
    clickedFor: (purpose: string, key: MessageKey, code = 'gesture_required'): Check =>
      require((sender) => gestures.take(sender, purpose), () => refuse(code, key)),
    /** The page may make something open now. */
    mayOpen: require((sender) => pages.mayOpen(sender), refused),
    /** The page may bring a window forward now. */
    mayComeForward: require((sender) => pages.mayComeForward(sender), refused),
    /** One picture of the screen at a time, and none any more for a page when the person has just turned one down. */
    mayCapture: all(
      require(() => !captureFlow.busy, () => refuse('busy', 'capture.busy')),
      require((sender) => pages.mayComeForward(sender), refused),
      require((sender) => (gestures.lastAt(sender) ?? 0) >= captureFlow.cancelledAt, refused),
    ),
    mayStartAgent: require((sender) => pages.mayStartAgent(sender), () => {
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

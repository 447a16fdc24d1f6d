import { SHELL_ORIGIN } from '../../shared/config.ts'
import { isTrustedSender } from '../../shared/core/sender.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import { CodedError } from '../core/codedError.ts'
import { log, safeUrl } from '../core/log.ts'

/** What a page sent, and who really sent it: read as it arrives, for the frame may be gone a moment later. */
export interface Message {
  /** The page's id, under which everything of it is kept. */
  readonly sender: number
  /** The address of the frame that sent, not of its page; none when the frame is gone. */
  readonly frameUrl: string | undefined
  readonly isMainFrame: boolean
  readonly payload: unknown
}

export type BridgeReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly code: string; readonly message: string }

/** How a route refuses a request. */
export class BridgeError extends CodedError {}

export const refused = () => new BridgeError('refused', 'Demande refusée.')

/** Lets a message pass, or throws a `BridgeError`. */
export type Check = (message: Message) => void

/** The way of one kind of message, in the order of its members. */
export interface Steps<Value> {
  /** Which pages may send it, beyond what the road asks of every sender. */
  readonly page?: Check
  /** The payload as a clean value; nothing when it does not read. Without a reader the owner gets none of it. */
  readonly read?: (payload: unknown) => Value | undefined
  /** What the person must have done for it, or how often it may come. */
  readonly person?: Check
  /** Hands it to the component that does it. */
  readonly run: (value: Value, message: Message) => unknown
}

export interface Route {
  readonly channel: string
  readonly take: (message: Message) => unknown
}

export function route<Value = undefined>(channel: string, { page, read, person, run }: Steps<Value>): Route {
  const take = (message: Message) => {
    page?.(message)
    const value = read?.(message.payload)
    if (read && value === undefined) throw new BridgeError('invalid', 'Demande invalide.')
    person?.(message)
    return run(value as Value, message)
  }
  return { channel, take }
}

export interface RoadDeps {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  /** Whether that is the site's page in a main window or in the quick window. */
  isSitePage(id: number): boolean
  /** The platform's side: one request gets one answer, a word gets none. */
  onRequest(channel: string, answer: (message: Message) => Promise<unknown>): void
  onWord(channel: string, hear: (message: Message) => void): void
}

/** The one way by which the messages of pages come in: who sent them is checked here, and how they are answered. */
export class Road {
  readonly #deps: RoadDeps

  constructor(deps: RoadDeps) {
    this.#deps = deps
  }

  #isFrom(origins: readonly string[], { sender, frameUrl, isMainFrame }: Message): boolean {
    return isTrustedSender({ senderId: sender, expectedId: sender, frameUrl, isMainFrame }, origins)
  }

  readonly fromSite = (message: Message): boolean =>
    this.#deps.isSitePage(message.sender) && this.#isFrom(this.#deps.allowedOrigins, message)

  readonly fromShellPage = (message: Message): boolean => this.#isFrom([SHELL_ORIGIN], message)

  /** Requests of the site's pages. Each is answered with one `BridgeReply`, never with the platform's own error. */
  answer(routes: readonly Route[]): void {
    for (const { channel, take } of routes) {
      this.#deps.onRequest(channel, async (message): Promise<BridgeReply> => {
        try {
          if (!this.fromSite(message)) {
            log.warn('pont : appel refusé (origine)', channel, safeUrl(message.frameUrl ?? ''))
            throw refused()
          }
          return { ok: true, value: await take(message) }
        } catch (error) {
          return this.#failure(channel, error)
        }
      })
    }
  }

  #failure(channel: string, error: unknown): BridgeReply {
    const { lang } = this.#deps
    if (error instanceof CodedError) {
      return { ok: false, code: error.code, message: localizeMessage(lang, error.message) }
    }
    log.warn('pont : demande en échec', channel, error)
    return { ok: false, code: 'error', message: localizeMessage(lang, 'Une erreur est survenue.') }
  }

  /** A request of the site's pages that is answered with its value alone, and with `refusal` in place of any refusal. */
  answerPlainly({ channel, take }: Route, refusal: unknown): void {
    this.#deps.onRequest(channel, async (message) => {
      try {
        return this.fromSite(message) ? await take(message) : refusal
      } catch (error) {
        this.#drop(channel, error)
        return refusal
      }
    })
  }

  /** What the site's pages tell. Nobody learns of a refusal. */
  hearSite(routes: readonly Route[]): void {
    this.#hear(routes, this.fromSite)
  }

  /** What the application's own pages tell. The sender is one of them; each route knows which of them it is for. */
  hearShell(routes: readonly Route[]): void {
    this.#hear(routes, this.fromShellPage)
  }

  #hear(routes: readonly Route[], mayTell: (message: Message) => boolean): void {
    for (const { channel, take } of routes) {
      this.#deps.onWord(channel, (message) => {
        if (!mayTell(message)) return
        Promise.try(take, message).catch((error) => this.#drop(channel, error))
      })
    }
  }

  #drop(channel: string, error: unknown): void {
    if (!(error instanceof CodedError)) log.warn('pont : demande en échec', channel, error)
  }
}

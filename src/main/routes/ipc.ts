import { SHELL_ORIGIN } from '../../shared/config.ts'
import { CodedError } from '../../shared/core/codedError.ts'
import { isTrustedSender } from '../../shared/core/sender.ts'
import { CODE_PANELS_IPC } from '../../shared/panels/channels.ts'
import { PANELS_ORIGIN } from '../../shared/panels/contract.ts'
import type { PanelReply } from '../../shared/panels/events.ts'
import type { Answers } from '../../shared/site/kivoAI.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { localizeMessage } from '../../shared/texts/refusals.ts'
import { log, safeUrl } from '../core/log.ts'

/** A message with its real sender. It is read as soon as it arrives, because the frame may be closed a moment later. */
export interface Message {
  readonly channel: string
  /** The id of the page that sent it. */
  readonly sender: number
  /** The address of the frame that sent the message, not of its page. Missing when the frame is closed. */
  readonly frameUrl: string | undefined
  readonly isMainFrame: boolean
  readonly payload: unknown
}

/**
 * A message of a site's page. `owner` is the page's id, under which the application stores what belongs to the page.
 */
export interface SiteMessage extends Omit<Message, 'sender'> {
  readonly owner: number
}

export type BridgeReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly code: string; readonly message: string }

/** The error with which a route refuses a request. */
export class BridgeError extends CodedError {}

export const refused = () => new BridgeError('refused', 'Demande refusée.')

const isOfPanels = (channel: string) => Object.values<string>(CODE_PANELS_IPC).includes(channel)

/** A function that accepts a message, or throws a `BridgeError`. */
export type Check<Sent = SiteMessage> = (message: Sent) => void

/** How one kind of message is handled. The steps run in the order of these members. */
interface Steps<Sent, Value, Answer = unknown> {
  /** Which pages may send the message, after the check of its sender. */
  readonly page?: Check<Sent> | 'any'
  /** Returns the payload as a clean value, or nothing when it is invalid. Without a reader, `run` gets no value. */
  readonly read?: (payload: unknown) => Value | null | undefined
  /** What the person must have done for the message, or how often it may come. */
  readonly person?: Check<Sent>
  /** Passes the value to the component that does the work. */
  readonly run: (value: Value, message: Sent) => Answer | Promise<Answer>
}

/** The steps for a message of the site. `page` is required, because a forgotten check would let every page send it. */
type SiteSteps<Value, Answer = unknown> = Steps<SiteMessage, Value, Answer> & { readonly page: Check | 'any' }

/**
 * The type of a route's answer. When the page expects no value, the route may return anything, and the page ignores it.
 */
type AnswerOf<Channel extends keyof Answers> = Answers[Channel] extends undefined ? unknown : Answers[Channel]

async function take<Sent extends SiteMessage | Message, Value, Answer>(
  steps: Steps<Sent, Value, Answer>,
  message: Sent,
): Promise<Answer> {
  if (steps.page && steps.page !== 'any') steps.page(message)
  const value = steps.read?.(message.payload) ?? undefined
  if (steps.read && value === undefined) throw new BridgeError('invalid', 'Demande invalide.')
  steps.person?.(message)
  return steps.run(value as Value, message)
}

export interface IpcDeps {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  /** Returns true for the site's page in a main window or in the quick window. */
  isSitePage(id: number): boolean
  /** Registers the handler of a request in Electron. A request gets one reply, a message for `on` gets none. */
  handle(channel: string, answer: (message: Message) => Promise<unknown>): void
  on(channel: string, listener: (message: Message) => void): void
}

/** Receives the messages of all pages, checks their senders and sends the replies. */
export class Ipc {
  readonly #deps: IpcDeps

  constructor(deps: IpcDeps) {
    this.#deps = deps
  }

  #isFrom(origins: readonly string[], { sender, frameUrl, isMainFrame }: Message): boolean {
    return isTrustedSender({ senderId: sender, expectedId: sender, frameUrl, isMainFrame }, origins)
  }

  readonly #fromSite = (message: Message): SiteMessage | undefined => {
    const { sender: owner, ...rest } = message
    const isSite = this.#deps.isSitePage(owner) && this.#isFrom(this.#deps.allowedOrigins, message)
    return isSite ? { ...rest, owner } : undefined
  }

  /** Returns the message if a page from `origin`, one of the application's own origins, sent it. */
  #fromOwn(origin: string, message: Message): Message | undefined {
    return this.#isFrom([origin], message) ? message : undefined
  }

  /** Registers a request of the site's pages. The reply is always a `BridgeReply`, never an error of Electron. */
  handle<Channel extends keyof Answers, Value = undefined>(
    channel: Channel,
    steps: SiteSteps<Value, AnswerOf<Channel>>,
  ): void {
    this.#deps.handle(channel, async (message): Promise<BridgeReply> => {
      try {
        const fromSite = this.#fromSite(message)
        if (!fromSite) {
          log.warn('pont : appel refusé (origine)', channel, safeUrl(message.frameUrl ?? ''))
          throw refused()
        }
        return { ok: true, value: await take(steps, fromSite) }
      } catch (error) {
        return this.#failure(channel, error)
      }
    })
  }

  #failure(channel: string, error: unknown): BridgeReply {
    const { lang } = this.#deps
    if (error instanceof CodedError) {
      return { ok: false, code: error.code, message: localizeMessage(lang, error.message) }
    }
    log.warn(isOfPanels(channel) ? 'panneaux : demande de la page en échec' : 'pont : demande en échec', channel, error)
    return { ok: false, code: 'error', message: localizeMessage(lang, 'Une erreur est survenue.') }
  }

  /** Registers a request of the site's pages whose reply is the plain value, or `refusal` when it is refused. */
  handlePlainly<Channel extends keyof Answers, Value = undefined>(
    channel: Channel,
    refusal: Answers[Channel],
    steps: SiteSteps<Value, Answers[Channel]>,
  ): void {
    this.#deps.handle(channel, async (message) => {
      try {
        const fromSite = this.#fromSite(message)
        return fromSite ? await take(steps, fromSite) : refusal
      } catch (error) {
        this.#drop(channel, error)
        return refusal
      }
    })
  }

  /** Registers a message of the site's pages without a reply. They don't learn of a refusal either. */
  on<Value = undefined>(channel: string, steps: SiteSteps<Value>): void {
    this.#on(channel, steps, this.#fromSite)
  }

  /**
   * Registers a message of the application's own pages without a reply. Each route must check which of them sent it.
   */
  onShell<Value = undefined>(channel: string, steps: Steps<Message, Value>): void {
    this.#on(channel, steps, (message) => this.#fromOwn(SHELL_ORIGIN, message))
  }

  /** Registers a request of the panels' pages. `answer` builds the whole reply, also for a refusal. */
  handlePanel(channel: string, answer: (message: Message) => Promise<PanelReply>): void {
    this.#deps.handle(channel, async (message) =>
      this.#isFrom([PANELS_ORIGIN], message) ? answer(message) : { ok: false, message: 'Demande refusée.' },
    )
  }

  /** Registers a message of the panels' pages without a reply. */
  onPanel(channel: string, run: (message: Message) => void): void {
    const steps: Steps<Message, undefined> = { run: (_, message) => run(message) }
    this.#on(channel, steps, (message) => this.#fromOwn(PANELS_ORIGIN, message))
  }

  /** Registers a message without a reply. `accept` returns nothing if its sender may not send it. */
  #on<Sent extends SiteMessage | Message, Value>(
    channel: string,
    steps: Steps<Sent, Value>,
    accept: (message: Message) => Sent | undefined,
  ): void {
    this.#deps.on(channel, (message) => {
      const accepted = accept(message)
      if (accepted) take(steps, accepted).catch((error) => this.#drop(channel, error))
    })
  }

  #drop(channel: string, error: unknown): void {
    if (error instanceof CodedError) return
    log.warn(isOfPanels(channel) ? 'panneaux : message de la page en échec' : 'pont : demande en échec', channel, error)
  }
}

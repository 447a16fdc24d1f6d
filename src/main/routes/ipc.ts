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

/** What a page sent, and who really sent it: read as it arrives, for the frame may be gone a moment later. */
export interface Message {
  readonly channel: string
  /** The id of the page that sent it. */
  readonly sender: number
  /** The address of the frame that sent, not of its page; none when the frame is gone. */
  readonly frameUrl: string | undefined
  readonly isMainFrame: boolean
  readonly payload: unknown
}

/** A message of a site's page. Everything that the application keeps for the page has the page's id as its `owner`. */
export interface SiteMessage extends Omit<Message, 'sender'> {
  readonly owner: number
}

export type BridgeReply =
  | { readonly ok: true; readonly value?: unknown }
  | { readonly ok: false; readonly code: string; readonly message: string }

/** How a route refuses a request. */
export class BridgeError extends CodedError {}

export const refused = () => new BridgeError('refused', 'Demande refusée.')

const isOfPanels = (channel: string) => Object.values<string>(CODE_PANELS_IPC).includes(channel)

/** Lets a message pass, or throws a `BridgeError`. */
export type Check<Sent = SiteMessage> = (message: Sent) => void

/** What becomes of one kind of message, in the order of these members. */
interface Steps<Sent, Value, Answer = unknown> {
  /** Which pages may send it, beyond what holds for every sender. */
  readonly page?: Check<Sent> | 'any'
  /** The payload as a clean value; nothing when it does not read. Without a reader `run` gets none of it. */
  readonly read?: (payload: unknown) => Value | null | undefined
  /** What the person must have done for it, or how often it may come. */
  readonly person?: Check<Sent>
  /** Hands it to the component that does it. */
  readonly run: (value: Value, message: Sent) => Answer | Promise<Answer>
}

/** A route of the site names the pages that may send it, or `any`. A forgotten `page` would otherwise admit all of them. */
type SiteSteps<Value, Answer = unknown> = Steps<SiteMessage, Value, Answer> & { readonly page: Check | 'any' }

/** A request without a value may be answered with anything: the page gets nothing of it. */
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
  /** Whether that is the site's page in a main window or in the quick window. */
  isSitePage(id: number): boolean
  /** The platform's side: a request gets one answer, other messages get none. */
  handle(channel: string, answer: (message: Message) => Promise<unknown>): void
  on(channel: string, listener: (message: Message) => void): void
}

/** Where the messages of all pages come in: who sent them is checked here, and how they are answered. */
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

  /** The message, if a page of one of the application's own origins sent it. */
  #fromOwn(origin: string, message: Message): Message | undefined {
    return this.#isFrom([origin], message) ? message : undefined
  }

  /** A request of the site's pages. It is answered with one `BridgeReply`, never with the platform's own error. */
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

  /** A request of the site's pages that is answered with its value alone, and with `refusal` in place of any refusal. */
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

  /** A message of the site's pages that nobody answers. They do not learn of a refusal either. */
  on<Value = undefined>(channel: string, steps: SiteSteps<Value>): void {
    this.#on(channel, steps, this.#fromSite)
  }

  /** The same for the application's own pages. The sender is one of them; each route knows which of them it is for. */
  onShell<Value = undefined>(channel: string, steps: Steps<Message, Value>): void {
    this.#on(channel, steps, (message) => this.#fromOwn(SHELL_ORIGIN, message))
  }

  /** A request of a panel's page. The panels answer it themselves, refusals included. */
  handlePanel(channel: string, answer: (message: Message) => Promise<PanelReply>): void {
    this.#deps.handle(channel, async (message) =>
      this.#isFrom([PANELS_ORIGIN], message) ? answer(message) : { ok: false, message: 'Demande refusée.' },
    )
  }

  /** A message of a panel's page that nobody answers. */
  onPanel(channel: string, run: (message: Message) => void): void {
    const steps: Steps<Message, undefined> = { run: (_, message) => run(message) }
    this.#on(channel, steps, (message) => this.#fromOwn(PANELS_ORIGIN, message))
  }

  /** `accept` returns nothing for a message of a page that may not send it. */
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

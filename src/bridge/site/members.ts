import type { Answers } from '../../shared/site/kivoAI.ts'
import type { Crossing, PageMember } from './world.ts'

/**
 * The words in which the families of `KivoAI` are written down: what a function of the page sends, and what a listener
 * is given. An argument crosses as JSON does unless another way is named for it, and only as many cross as `payload` takes.
 */

type Payload = (...args: unknown[]) => unknown

export interface Request<Answer = unknown> extends Omit<PageMember, 'member'> {
  readonly way: 'ask'
  readonly channel: string
  readonly payload: Payload
  readonly gives: 'value' | 'nothing' | 'reply'
  /** Never there: by it the compiler holds a member to what its channel answers. */
  readonly answer?: Answer
}

interface Telling extends Omit<PageMember, 'member'> {
  readonly way: 'tell'
  readonly channel: string
  readonly payload: Payload
}

interface Local extends Omit<PageMember, 'member'> {
  readonly way: 'tell'
  /** Answers the page at once. */
  readonly run: (...args: unknown[]) => string | undefined
}

interface Hearing extends Omit<PageMember, 'member'> {
  readonly way: 'hear' | 'hearSilently' | 'follow'
  readonly channel: string
  /** What the listeners are called with, or nothing for a message of the wrong form. */
  readonly read: (message: unknown) => readonly unknown[] | undefined
}

export type Member = Request | Telling | Local | Hearing

/** A global of the page, or a part of one. */
export interface Family {
  readonly [name: string]: string | number | boolean | readonly string[] | Member | Family
}

/** What must be written down for a family of `KivoAI`: each of its members, with the channel that gives its answer. */
export type FamilyOf<Api> = Family & {
  readonly [Name in keyof Api]: NonNullable<Api[Name]> extends (...args: never[]) => Promise<infer Answer>
    ? Request<Answer>
    : NonNullable<Api[Name]> extends (...args: never[]) => unknown
      ? Telling | Hearing | Local
      : Api[Name] extends string | number | boolean | readonly string[] | undefined
        ? Api[Name]
        : FamilyOf<NonNullable<Api[Name]>>
}

const nothing = () => undefined

function takes(payload: Payload, ways: readonly Crossing[]): readonly Crossing[] {
  return Array.from({ length: payload.length }, (_, at) => ways[at] ?? 'json')
}

/** A request that resolves with the value of the answer. */
export function ask<Channel extends keyof Answers>(
  channel: Channel,
  payload: Payload = nothing,
  ...ways: Crossing[]
): Request<Answers[Channel]> {
  return { way: 'ask', takes: takes(payload, ways), channel, payload, gives: 'value' }
}

type NothingAnswered = {
  [Channel in keyof Answers]: Answers[Channel] extends undefined ? Channel : never
}[keyof Answers]

/** A request that resolves with nothing. */
export function order(channel: NothingAnswered, payload: Payload = nothing, ...ways: Crossing[]): Request<undefined> {
  return { ...ask(channel, payload, ...ways), gives: 'nothing' }
}

/** A message that nobody answers. */
export function tell(channel: string, payload: Payload = nothing, ...ways: Crossing[]): Telling {
  return { way: 'tell', takes: takes(payload, ways), channel, payload }
}

export function local(run: Local['run'], ...ways: Crossing[]): Local {
  return { way: 'tell', takes: takes(run, ways), run }
}

/** Listeners whose errors reach the page's own error reports. */
export function hear(channel: string, read: Hearing['read']): Hearing {
  return { way: 'hear', takes: [], channel, read }
}

/** Listeners whose errors nobody sees. */
export function hearSilently(channel: string, read: Hearing['read']): Hearing {
  return { ...hear(channel, read), way: 'hearSilently' }
}

/** As `hearSilently`, for listeners that stay: whatever is no function is passed over. */
export function follow(channel: string, read: Hearing['read']): Hearing {
  return { ...hear(channel, read), way: 'follow' }
}

/** The text, cut, or "" for any other value. */
export function textOr(value: unknown, max = Number.POSITIVE_INFINITY): string {
  return typeof value === 'string' ? value.slice(0, max) : ''
}

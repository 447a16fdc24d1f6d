import type { Answers } from '../../shared/site/kivoAI.ts'
import type { Crossing, PageMember } from './world.ts'

/**
 * The functions that describe the members of `KivoAI`: what a function of the page sends, and what a listener gets. As
 * many arguments are passed as `payload` has parameters, as `json` unless another way is given.
 */

type Payload = (...args: unknown[]) => unknown

export interface Request<Answer = unknown> extends Omit<PageMember, 'member'> {
  readonly way: 'ask'
  readonly channel: string
  readonly payload: Payload
  readonly gives: 'value' | 'nothing' | 'reply'
  /** Never set. It lets the compiler compare a member with the response type of its channel. */
  readonly answer?: Answer
}

interface Telling extends Omit<PageMember, 'member'> {
  readonly way: 'tell'
  readonly channel: string
  readonly payload: Payload
}

interface Local extends Omit<PageMember, 'member'> {
  readonly way: 'tell'
  /** Returns the result to the page immediately, without the main process. */
  readonly run: (...args: unknown[]) => string | undefined
}

interface Hearing extends Omit<PageMember, 'member'> {
  readonly way: 'hear' | 'hearSilently' | 'follow'
  readonly channel: string
  /** Returns the listeners' arguments, or undefined for an invalid message. */
  readonly read: (message: unknown) => readonly unknown[] | undefined
}

export type Member = Request | Telling | Local | Hearing

/** A global of the page, or a part of one. */
export interface Family {
  readonly [name: string]: string | number | boolean | readonly string[] | Member | Family
}

/** The description of an API. The compiler requires every member, and a channel with the right response type. */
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

/** Describes a request that resolves with the value of its response. */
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

/** Describes a request that resolves without a value. */
export function order(channel: NothingAnswered, payload: Payload = nothing, ...ways: Crossing[]): Request<undefined> {
  return { ...ask(channel, payload, ...ways), gives: 'nothing' }
}

/** Describes a message that gets no response. */
export function tell(channel: string, payload: Payload = nothing, ...ways: Crossing[]): Telling {
  return { way: 'tell', takes: takes(payload, ways), channel, payload }
}

export function local(run: Local['run'], ...ways: Crossing[]): Local {
  return { way: 'tell', takes: takes(run, ways), run }
}

/** Describes listeners whose errors appear in the page's own error reports. */
export function hear(channel: string, read: Hearing['read']): Hearing {
  return { way: 'hear', takes: [], channel, read }
}

/** Describes listeners whose errors are ignored. */
export function hearSilently(channel: string, read: Hearing['read']): Hearing {
  return { ...hear(channel, read), way: 'hearSilently' }
}

/** Describes listeners that can't be removed. Their errors are ignored, and so are arguments that are not functions. */
export function follow(channel: string, read: Hearing['read']): Hearing {
  return { ...hear(channel, read), way: 'follow' }
}

/** Returns the text, cut to `max` characters, or "" for any other value. */
export function textOr(value: unknown, max = Number.POSITIVE_INFINITY): string {
  return typeof value === 'string' ? value.slice(0, max) : ''
}

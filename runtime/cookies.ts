/*
 * Asks the browser for all cookies of one context and filters them here by name and URL. While
 * `changed` has listeners, a timer repeats that reading and compares it with the previous one in
 * `#known`. The first reading is only the baseline, so cookies found in it are not announced.
 */
import { EventEmitter } from 'node:events'
import type { CookiesGetFilter, Cookie as ElectronCookie } from 'electron'
import { browser } from './chromium/browser.ts'

type Cookie = Pick<ElectronCookie, 'name' | 'value' | 'domain' | 'path' | 'secure' | 'httpOnly'>

/** How often the cookies are read while the application listens, because Chromium doesn't report their changes. */
const READ_EVERY_MS = 500

/**
 * A leading dot in the domain admits subdomains: `.example.com` matches `a.example.com`, but
 * `example.com` matches only itself. The path matches in whole segments, so `/docs` covers
 * `/docs/x` but not `/docs2`.
 */
function isSentTo({ domain = '', path = '/', secure }: Cookie, { protocol, hostname, pathname }: URL): boolean {
  const host = domain.replace(/^\./, '')
  const isHost = hostname === host || (domain.startsWith('.') && hostname.endsWith(domain))
  const isPath = pathname === path || pathname.startsWith(path.endsWith('/') ? path : `${path}/`)
  return isHost && isPath && (!secure || protocol === 'https:')
}

const keyOf = ({ domain, path, name }: Cookie) => JSON.stringify([domain, path, name])

/** The cookies of a session, including those that scripts can't read. */
export class Cookies extends EventEmitter {
  readonly #context: () => Promise<string | undefined>
  #timer: NodeJS.Timeout | undefined
  #known: Promise<Map<string, Cookie>> | undefined

  constructor(context: () => Promise<string | undefined>) {
    super()
    this.#context = context
    this.on('newListener', (event) => event === 'changed' && this.#watch())
    // Node emits this after the removal, so the count is already 0 when the last listener goes.
    this.on('removeListener', () => {
      if (this.listenerCount('changed') > 0) return
      clearInterval(this.#timer)
      this.#timer = undefined
    })
  }

  async #all(): Promise<Cookie[]> {
    const browserContextId = await this.#context()
    return (await browser.ask<{ cookies: Cookie[] }>('Storage.getCookies', { browserContextId })).cookies
  }

  async get({ url, name }: CookiesGetFilter): Promise<Cookie[]> {
    const address = url === undefined ? undefined : new URL(url)
    return (await this.#all()).filter(
      (cookie) => (name === undefined || cookie.name === name) && (!address || isSentTo(cookie, address)),
    )
  }

  #watch(): void {
    if (this.#timer) return
    const read = async () => new Map((await this.#all()).map((cookie) => [keyOf(cookie), cookie]))
    this.#known = read()
    this.#known.catch(() => {})
    const compare = async () => {
      const [before, now] = [await this.#known, await read()]
      this.#known = Promise.resolve(now)
      for (const [key, cookie] of before ?? []) if (!now.has(key)) this.#tell(cookie, true)
      // A new cookie and a changed value both count here, so going from `1` to `2` gives one event
      // with `removed` false. A change to `secure` or `httpOnly` alone gives none.
      for (const [key, cookie] of now) if (before?.get(key)?.value !== cookie.value) this.#tell(cookie, false)
    }
    // `unref` lets the process end while the timer still runs.
    this.#timer = setInterval(() => void compare().catch(() => {}), READ_EVERY_MS).unref()
  }

  #tell(cookie: Cookie, removed: boolean): void {
    this.emit('changed', {}, cookie, 'explicit', removed)
  }
}

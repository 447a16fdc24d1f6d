import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'

/** What the browser tells: a method, its data, and the session of the page, frame or worker it is about. */
export type Listener = (method: string, params: unknown) => void

interface Call {
  resolve(result: unknown): void
  reject(error: Error): void
  session: string | undefined
  method: string
}

/** Only the last `--disable-features` counts. The omnibox names save a hidden page for each window. */
const DISABLED = [
  'LocalNetworkAccessChecks',
  'BackForwardCache',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
]

/** What the application's own command line may tell its browser: where hosts lie, and whose certificates are good. */
const PASSED_ON = /^--(?:host-resolver-rules|ignore-certificate-errors-spki-list)=/

/** The exit code of a browser whose profile another one still holds. */
const PROFILE_IN_USE = 21
const PROFILE_WAIT_MS = 5000

export interface BrowserOptions {
  profile: string
  languages: readonly string[]
  userAgent?: string
}

function browserArguments(options: BrowserOptions): string[] {
  const args = [
    '--headless=new',
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profile}`,
    '--no-startup-window',
    '--no-first-run',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    // An error page tries again by itself; Electron's does not.
    '--disable-auto-reload',
    '--disable-quic',
    '--disable-gpu',
    '--hide-scrollbars',
    // Calls between pages go round every filter; so they keep to the proxy, or stay away.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--disable-popup-blocking',
    // A microphone that hums and a camera with a test picture, for few machines that run this have any.
    '--use-fake-device-for-media-stream',
    `--disable-features=${DISABLED.join(',')}`,
    `--accept-lang=${options.languages.join(',')}`,
    ...process.argv.filter((argument) => PASSED_ON.test(argument)),
  ]
  if (options.userAgent) args.push(`--user-agent=${options.userAgent}`)
  // Chromium refuses to run its sandbox as root.
  if (process.getuid?.() === 0) args.push('--no-sandbox')
  return args
}

/** The one Chromium of this process. It ends when this process ends, however that happens: its pipe closes. */
export class Browser {
  #child: ChildProcess | undefined
  #input: Writable | undefined
  /** What was said before the browser could hear. */
  #early: string[] = []
  #rest: Buffer[] = []
  #lastCall = 0
  #closing = false
  readonly #calls = new Map<number, Call>()
  readonly #listeners = new Map<string, Listener>()
  /** Called when the browser is gone although nobody closed it. */
  onLost: (reason: string) => void = () => {}

  /** Starts the browser at the first call. What was sent before is delivered now. */
  start(options: BrowserOptions): void {
    if (this.#child) return
    mkdirSync(options.profile, { recursive: true })
    this.#spawn(options, Date.now())
  }

  #spawn(options: BrowserOptions, since: number): void {
    const child = spawn('chromium', browserArguments(options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in a terminal is for the application, which ends its browser after its own affairs.
      detached: true,
      // With a locale that the system lacks, as in many containers, pages answer more slowly each time.
      env: { ...process.env, LC_ALL: 'C.UTF-8', LANGUAGE: options.languages.join(':').replaceAll('-', '_') },
    })
    this.#child = child
    let said = ''
    child.stderr?.on('data', (text) => {
      said = `${said}${text}`.slice(-2000)
    })
    const input = child.stdio[3] as Writable
    const output = child.stdio[4] as Readable
    // A browser that ends takes the pipe with it: `exit` tells.
    input.on('error', () => {})
    output.on('error', () => {})
    output.on('data', (chunk: Buffer) => this.#read(chunk))
    const sent = [...this.#early]
    for (const message of sent) input.write(message)
    this.#input = input
    child.on('error', (error) => this.#lost(String(error)))
    child.on('exit', (code) => {
      // The browser of a process that was just killed may need a moment to leave its profile.
      if (code === PROFILE_IN_USE && !this.#closing && Date.now() - since < PROFILE_WAIT_MS) {
        this.#early = sent
        setTimeout(() => this.#spawn(options, since), 100)
        return
      }
      this.#lost(`Chromium ended with ${code}\n${said}`)
    })
    output.once('data', () => {
      this.#early = []
    })
  }

  #lost(reason: string): void {
    const calls = [...this.#calls.values()]
    this.#calls.clear()
    for (const call of calls) call.reject(new Error('The browser is gone'))
    if (!this.#closing) this.onLost(reason)
  }

  /** Messages end with a zero byte. They are cut as bytes: a letter may be split between two chunks. */
  #read(chunk: Buffer): void {
    let from = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      const message = Buffer.concat([...this.#rest, chunk.subarray(from, end)])
      this.#rest = []
      from = end + 1
      this.#receive(JSON.parse(message.toString('utf8')))
    }
    if (from < chunk.length) this.#rest.push(chunk.subarray(from))
  }

  #receive(message: {
    id?: number
    result?: unknown
    error?: { message: string }
    method?: string
    params?: unknown
    sessionId?: string
  }): void {
    if (message.id === undefined) {
      if (message.method) this.#listeners.get(message.sessionId ?? '')?.(message.method, message.params)
      return
    }
    const call = this.#calls.get(message.id)
    this.#calls.delete(message.id)
    if (message.error) call?.reject(new Error(message.error.message))
    else call?.resolve(message.result)
  }

  /** Hears one session; without a name the browser itself. */
  listen(session: string | undefined, listener: Listener): void {
    this.#listeners.set(session ?? '', listener)
  }

  /** Forgets a session that has ended. */
  forget(session: string): void {
    this.#listeners.delete(session)
    this.#abandon(session, () => true)
  }

  /** A page that has crashed answers no scripts any more, but it can still be told to load something. */
  forgetScripts(session: string): void {
    this.#abandon(session, (method) => method.startsWith('Runtime.'))
  }

  #abandon(session: string, concerns: (method: string) => boolean): void {
    for (const [id, call] of this.#calls) {
      if (call.session !== session || !concerns(call.method)) continue
      this.#calls.delete(id)
      call.reject(new Error('The page is gone'))
    }
  }

  ask<Result>(method: string, params: object = {}, session?: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastCall
      this.#calls.set(id, { resolve: resolve as (result: unknown) => void, reject, session, method })
      const message = `${JSON.stringify({ id, method, params, sessionId: session })}\0`
      if (this.#input) this.#input.write(message)
      else this.#early.push(message)
    })
  }

  /** Asks and does not wait. A page that has gone meanwhile is no error. */
  tell(method: string, params: object = {}, session?: string): void {
    this.ask(method, params, session).catch(() => {})
  }

  /** Resolves when the browser has written its profile and ended. */
  async close(): Promise<void> {
    this.#closing = true
    const child = this.#child
    if (!child || child.exitCode !== null || child.signalCode !== null) return
    const gone = new Promise((resolve) => child.once('exit', resolve))
    this.tell('Browser.close')
    const timer = setTimeout(() => child.kill('SIGKILL'), 3000)
    await gone
    clearTimeout(timer)
  }
}

export const browser = new Browser()

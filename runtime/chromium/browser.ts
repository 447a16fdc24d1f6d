import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'

/** Receives the events of one session, or of the browser itself. */
export type Listener = (method: string, params: unknown) => void

interface Call {
  resolve(result: unknown): void
  reject(error: Error): void
  session: string | undefined
  method: string
}

/** Chromium reads only the last `--disable-features`. The omnibox names save a hidden page for each window. */
const DISABLED = [
  'LocalNetworkAccessChecks',
  'BackForwardCache',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
]

/** The application's own arguments that are passed on to Chromium: host mappings and trusted certificates. */
const PASSED_ON = /^--(?:host-resolver-rules|ignore-certificate-errors-spki-list)=/

/** Chromium's exit code when another process still uses the profile. */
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
    // Chromium's error pages reload by themselves. Electron's do not.
    '--disable-auto-reload',
    '--disable-quic',
    '--disable-gpu',
    '--hide-scrollbars',
    // WebRTC bypasses the request filter, so it may connect only through the proxy.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--disable-popup-blocking',
    // Provides a fake microphone and camera, because few machines that run this have real ones.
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

/** The one Chromium of this process. It exits when this process ends, even after a crash, because its pipe closes. */
export class Browser {
  #child: ChildProcess | undefined
  #input: Writable | undefined
  /** Messages that were sent before the browser had started. */
  #early: string[] = []
  #rest: Buffer[] = []
  #lastCall = 0
  #closing = false
  readonly #calls = new Map<number, Call>()
  readonly #listeners = new Map<string, Listener>()
  /** Called when the browser exits unexpectedly. */
  onLost: (reason: string) => void = () => {}

  /** Starts the browser on the first call, and delivers the messages that were sent before. */
  start(options: BrowserOptions): void {
    if (this.#child) return
    mkdirSync(options.profile, { recursive: true })
    this.#spawn(options, Date.now())
  }

  #spawn(options: BrowserOptions, since: number): void {
    const child = spawn('chromium', browserArguments(options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Ctrl+C in a terminal must reach only the application, which closes the browser after its own cleanup.
      detached: true,
      // With a locale that the system lacks, as in many containers, every page responds more slowly.
      env: { ...process.env, LC_ALL: 'C.UTF-8', LANGUAGE: options.languages.join(':').replaceAll('-', '_') },
    })
    this.#child = child
    let said = ''
    child.stderr?.on('data', (text) => {
      said = `${said}${text}`.slice(-2000)
    })
    const input = child.stdio[3] as Writable
    const output = child.stdio[4] as Readable
    // The pipe breaks when the browser exits. The `exit` listener handles that.
    input.on('error', () => {})
    output.on('error', () => {})
    output.on('data', (chunk: Buffer) => this.#read(chunk))
    const sent = [...this.#early]
    for (const message of sent) input.write(message)
    this.#input = input
    child.on('error', (error) => this.#lost(String(error)))
    child.on('exit', (code) => {
      // After a process was killed, its browser may need a moment to release the profile.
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

  /** Splits the output into messages, which end with a zero byte. A chunk may end inside a character. */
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

  /** Sets the listener for the events of a session, or of the browser itself if `session` is undefined. */
  listen(session: string | undefined, listener: Listener): void {
    this.#listeners.set(session ?? '', listener)
  }

  /** Removes a session that has ended, and rejects its pending calls. */
  forget(session: string): void {
    this.#listeners.delete(session)
    this.#abandon(session, () => true)
  }

  /** Rejects the pending scripts of a crashed page, which would never answer. The page can still load a document. */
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

  /** Sends a command without waiting for its result. Errors are ignored, because the page may be closed already. */
  tell(method: string, params: object = {}, session?: string): void {
    this.ask(method, params, session).catch(() => {})
  }

  /** Closes the browser, which writes its profile first. Resolves when it has exited. */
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

import type { attendFrame, MenuPlace } from './attend.ts'
import type { Codec } from './codec.ts'
import type { makeCrossing } from './crossing.ts'
import type { PageServices } from './document.ts'
import type { ShareWish, Sharing } from './sharing.ts'

export interface BridgeConfig {
  /** The name of the secret event that connects this world with the page's own world. */
  secret: string
  /** The names of the functions through which the main process talks to this world, and this world to it. */
  toMain: string
  fromMain: string
  start: string
  argv: string[]
  platform: string
  arch: string
  versions: Record<string, string | undefined>
  /** The application's own schemes. Chromium loads their pages under `https`. */
  schemes: string[]
  /** True when the application decides which sockets may open. Otherwise all of them may. */
  asksForSockets: boolean
}

/** The messages from this world to the main process. */
export type FromPage =
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'run'; name: string; source: string }
  | { kind: 'permission'; id: number; permission: string; types: ('audio' | 'video')[]; looksUp: boolean }
  | { kind: 'share'; id: number; wish: ShareWish }
  | { kind: 'picture'; id: number; share: number }
  | { kind: 'unshare'; share: number }
  | { kind: 'connect'; url: string }
  | { kind: 'title'; title: string }
  | { kind: 'cursor'; cursor: string }
  | { kind: 'menu'; place: MenuPlace }

/** The messages from the main process to this world. */
export type ToPage =
  | { kind: 'message'; channel: string; args: unknown[] }
  | { kind: 'focus'; on: boolean }
  | { kind: 'connect'; allowed: boolean }
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'answer'; id: number; error: string }

/**
 * Runs in the isolated world of every frame. Transports messages and provides the modules that the bridge script may
 * `require`. It runs as text, so it can use nothing from outside.
 */
export function prepareBridge(
  config: BridgeConfig,
  codec: Codec,
  crossing: typeof makeCrossing,
  attend: typeof attendFrame,
): void {
  type Listener = (event: object, ...args: unknown[]) => void
  type Send = (text: string) => void
  const world = globalThis as unknown as Record<string, unknown>
  const PART_CHARACTERS = 4_000_000
  const MAX_STOPS = 50
  /** True while this world waits for the main process. No event passes between the two worlds during that time. */
  let stopped = false
  let focused = false

  function tell(message: FromPage): void {
    const text = codec.encode(message)
    const send = world[config.toMain] as Send
    for (let at = 0; at < text.length; at += PART_CHARACTERS) {
      const end = at + PART_CHARACTERS
      send(`${end < text.length ? '+' : '.'}${text.slice(at, end)}`)
    }
  }

  /** Stops the script until the main process has answered. Returns undefined if no answer comes. */
  function waitFor<Answer>(answer: () => Answer | undefined): Answer | undefined {
    let answered: Answer | undefined
    stopped = true
    // A late command for the previous document may end the first stop too early, so the script stops again.
    for (let stop = 0; stop < MAX_STOPS && answered === undefined; stop++) {
      // biome-ignore lint/suspicious/noDebugger: it is the only way to wait for the main process without giving the page a turn.
      debugger
      answered = answer()
    }
    stopped = false
    tellFocus()
    return answered
  }

  const showFocus = attend(tell)
  function tellFocus(): void {
    if (stopped) return
    services?.setFocused(focused)
    showFocus(focused)
  }

  // The element through which this world talks to the page's own world.
  const line = document.createElement('i')
  const { unpack } = crossing(line, 'to-bridge', 'to-page')
  let services: PageServices | undefined
  line.addEventListener(
    'services',
    (event) => {
      services = unpack((event as CustomEvent).detail) as PageServices
    },
    { once: true },
  )
  dispatchEvent(new MouseEvent(config.secret, { relatedTarget: line }))

  // The messages to and from the main process.
  const listeners = new Map<string, { listener: Listener; once: boolean }[]>()
  const open = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let last = 0
  let parts = ''
  let mayConnect: boolean | undefined

  function hear(message: ToPage): void {
    if (message.kind === 'connect') {
      mayConnect = message.allowed
      return
    }
    if (message.kind === 'focus') {
      focused = message.on
      tellFocus()
      return
    }
    if (message.kind === 'message') {
      const heard = listeners.get(message.channel) ?? []
      listeners.set(
        message.channel,
        heard.filter(({ once }) => !once),
      )
      for (const { listener } of heard) {
        // An error in one listener must not keep the message from the next.
        try {
          listener({ sender: ipcRenderer, ports: [] }, ...message.args)
        } catch (error) {
          reportError(error)
        }
      }
      return
    }
    const call = open.get(message.id)
    open.delete(message.id)
    if ('error' in message) call?.reject(new Error(message.error))
    else call?.resolve(message.value)
  }

  world[config.fromMain] = (text: string, more: boolean) => {
    parts += text
    if (more) return
    const whole = parts
    parts = ''
    hear(codec.decode(whole) as ToPage)
  }

  /** Sends a message and resolves with its answer. */
  function request(message: (id: number) => FromPage): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++last
      tell(message(id))
      open.set(id, { resolve, reject })
    })
  }

  services?.setPermissions(
    (permission, types, looksUp) =>
      request((id) => ({ kind: 'permission', id, permission, types, looksUp })) as Promise<boolean>,
    (url) => {
      if (!config.asksForSockets) return true
      mayConnect = undefined
      tell({ kind: 'connect', url })
      return waitFor(() => mayConnect) ?? false
    },
  )

  services?.setSharing({
    begin: (wish) => request((id) => ({ kind: 'share', id, wish })) as ReturnType<Sharing['begin']>,
    next: (share) => request((id) => ({ kind: 'picture', id, share })) as ReturnType<Sharing['next']>,
    end: (share) => tell({ kind: 'unshare', share }),
  })

  const ipcRenderer = {
    send(channel: string, ...args: unknown[]) {
      tell({ kind: 'send', channel, args })
    },
    invoke: (channel: string, ...args: unknown[]) => request((id) => ({ kind: 'invoke', id, channel, args })),
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, once: false }])
      return ipcRenderer
    },
    once(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, once: true }])
      return ipcRenderer
    },
    off(channel: string, listener: Listener) {
      const heard = listeners.get(channel) ?? []
      const at = heard.findLastIndex((entry) => entry.listener === listener)
      if (at >= 0) listeners.set(channel, heard.toSpliced(at, 1))
      return ipcRenderer
    },
    removeListener: (channel: string, listener: Listener) => ipcRenderer.off(channel, listener),
    removeAllListeners(channel: string) {
      listeners.delete(channel)
      return ipcRenderer
    },
  }

  const contextBridge = {
    exposeInMainWorld(key: string, value: unknown) {
      if (key in window) throw new Error(`Cannot bind an API on top of an existing property on the window object`)
      services?.expose(key, value)
    },
    executeInMainWorld({ func, args = [] }: { func: (...args: never[]) => unknown; args?: unknown[] }): unknown {
      const name = `${config.secret}${++last}`
      services?.expect(name)
      tell({ kind: 'run', name, source: func.toString() })
      // During this stop, the main process passes the function to the page's own world.
      const run = waitFor(() => services?.received())
      if (!run) throw new Error('The function could not be handed to the page')
      return run(...args)
    },
  }

  /** Returns `location` as the application knows it. Pages of its own schemes have another address in Chromium. */
  function ownLocation(): unknown {
    const scheme = config.schemes.find((name) => location.hostname.endsWith(`.${name}.invalid`))
    if (!scheme || location.protocol !== 'https:') return location
    const host = location.host.slice(0, -`.${scheme}.invalid`.length)
    const origin = `${scheme}://${host}`
    const href = () => `${origin}${location.pathname}${location.search}${location.hash}`
    return {
      protocol: `${scheme}:`,
      host,
      hostname: host,
      port: '',
      origin,
      get href() {
        return href()
      },
      get pathname() {
        return location.pathname
      },
      get search() {
        return location.search
      },
      get hash() {
        return location.hash
      },
      reload: () => location.reload(),
      toString: href,
    }
  }

  const modules: Record<string, unknown> = { electron: { ipcRenderer, contextBridge } }
  const { argv, platform, arch, versions } = config
  const isMainFrame = window.top === window
  const processRecord = { argv, platform, arch, versions, type: 'renderer', sandboxed: true, isMainFrame, env: {} }

  world[config.start] = (script: (...scope: unknown[]) => void) => {
    if (!isMainFrame) return
    const module = { exports: {} }
    const require = (name: string) => {
      if (modules[name]) return modules[name]
      throw new Error(`module not found: ${name}`)
    }
    script(require, module, module.exports, processRecord, ownLocation())
  }
}

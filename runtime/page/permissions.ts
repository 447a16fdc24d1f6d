/** Asks the application for a permission. With `looksUp`, it returns the state without asking the person. */
export type AskPermission = (permission: string, types: ('audio' | 'video')[], looksUp: boolean) => Promise<boolean>

/** Asks the application whether the page may open a socket. Synchronous, because the page calls a constructor. */
export type MayConnect = (address: string) => boolean

/**
 * Asks the application before the page uses a permission or opens a socket, because the browser never does. Runs in the
 * page's own world before its first script. It runs as text, so it can use nothing from outside.
 */
export function keepPermissions(): (ask: AskPermission, connect: MayConnect) => void {
  type Method = (this: unknown, ...args: never[]) => unknown
  const { DOMException, Promise: PagePromise, URL: Address } = globalThis
  const { apply, construct } = Reflect
  let ask: AskPermission = () => PagePromise.resolve(false)
  let connect: MayConnect = () => true

  /** Replaces a method so that it asks the application first. `typesOf` returns the devices that the call needs. */
  function guard(
    owner: { prototype: object } | undefined,
    name: string,
    permission: string,
    typesOf: (wanted?: object) => ('audio' | 'video')[] = () => [],
  ): void {
    const member = owner && Object.getOwnPropertyDescriptor(owner.prototype, name)
    if (!owner || !member) return
    const method = member.value as Method
    const value = async function (this: unknown, ...args: never[]) {
      if (!(await ask(permission, typesOf(args[0]), false)))
        throw new DOMException('Permission denied', 'NotAllowedError')
      return apply(method, this, args)
    }
    Object.defineProperty(owner.prototype, name, { ...member, value })
  }

  const { Clipboard, Element, MediaDevices, Permissions } = globalThis as Partial<typeof globalThis>
  guard(MediaDevices, 'getUserMedia', 'media', (wanted: { audio?: unknown; video?: unknown } = {}) => [
    ...(wanted.audio ? ['audio' as const] : []),
    ...(wanted.video ? ['video' as const] : []),
  ])
  guard(Clipboard, 'write', 'clipboard-sanitized-write')
  guard(Clipboard, 'writeText', 'clipboard-sanitized-write')
  guard(Element, 'requestFullscreen', 'fullscreen')

  // The runtime shows no list of devices, so the browser would wait forever for the person's choice.
  const world = globalThis as unknown as Record<string, { prototype: object } | undefined>
  for (const [owner, name] of [
    [world.USB, 'requestDevice'],
    [world.Bluetooth, 'requestDevice'],
    [world.Serial, 'requestPort'],
  ] as const) {
    const value = () => PagePromise.reject(new DOMException('No device selected.', 'NotFoundError'))
    if (owner)
      Object.defineProperty(owner.prototype, name, { value, configurable: true, enumerable: true, writable: true })
  }

  const named: Record<string, [permission: string, ...types: ('audio' | 'video')[]]> = {
    microphone: ['media', 'audio'],
    camera: ['media', 'video'],
    'clipboard-write': ['clipboard-sanitized-write'],
  }
  if (Permissions) {
    const { query } = Permissions.prototype
    Permissions.prototype.query = async function (descriptor) {
      const status = await apply(query, this, [descriptor])
      const [permission, ...types] = named[descriptor.name] ?? [descriptor.name]
      const value = (await ask(permission, types, true)) ? 'granted' : 'denied'
      return Object.defineProperty(status, 'state', { value })
    }
  }

  type Socket = new (...args: [address: string]) => object
  const sockets = globalThis as unknown as Record<string, Socket | undefined>
  for (const name of ['WebSocket', 'WebSocketStream']) {
    const socket = sockets[name]
    if (!socket) continue
    sockets[name] = new Proxy(socket, {
      construct(target, [address, ...more], made) {
        const url = Address.parse(address, document.baseURI)?.href.replace(/^http/, 'ws')
        // A refused socket fails like one whose server can't be found.
        const allowed = url === undefined || connect(url)
        return construct(target, [allowed ? address : 'wss://refused.invalid', ...more], made)
      },
    })
  }

  return (askApplication, mayConnect) => {
    ask = askApplication
    connect = mayConnect
  }
}

import type { NodeSocket, SocketListeners } from './kivoBotNode.ts'

/** How long to wait until the service confirms a close. After that the connection counts as closed. */
const CLOSE_MS = 3000
/** The code of a connection that broke without any reason from the other side. */
const BROKEN = 1006
const OPEN = 1

/** What Electron's client and the standard `WebSocket` have in common. */
interface Client {
  readonly readyState: number
  addEventListener(type: 'open' | 'message' | 'close', listener: (event: object) => void): void
  send(text: string): void
  close(code: number, reason: string): void
}

/**
 * Calls the listeners for a client. `onClose` is called once, soon after our own `close`, with the code that tells why.
 */
export function follow(client: Client, { onOpen, onMessage, onClose }: SocketListeners): NodeSocket {
  let isOver = false
  let ownCode: number | undefined
  const end = (code: number | undefined) => {
    if (isOver) return
    isOver = true
    onClose(code)
  }
  client.addEventListener('open', () => onOpen())
  client.addEventListener('message', (event) => {
    if (!isOver) onMessage((event as { data?: unknown }).data)
  })
  client.addEventListener('close', (event) => {
    const { code } = event as { code?: number }
    end(code === BROKEN ? (ownCode ?? code) : code)
  })
  return {
    get isOpen() {
      return client.readyState === OPEN
    },
    send: (text) => client.send(text),
    close: (code, reason) => {
      ownCode ??= code
      setTimeout(() => end(code), CLOSE_MS).unref()
      client.close(code, reason)
    },
  }
}

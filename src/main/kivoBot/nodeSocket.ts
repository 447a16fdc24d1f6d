import type { NodeSocket, SocketListeners } from './kivoBotNode.ts'

/** A silent peer never confirms a close: after that time the connection counts as closed. */
const CLOSE_MS = 3000
/** It broke, and nobody said why. */
const BROKEN = 1006
const OPEN = 1

/** What the platform's client and the standard one have in common. */
interface Client {
  readonly readyState: number
  addEventListener(type: 'open' | 'message' | 'close', listener: (event: object) => void): void
  send(text: string): void
  close(code: number, reason: string): void
}

/** Tells each connection's end once, and soon after we ended it, with the code that says why. */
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

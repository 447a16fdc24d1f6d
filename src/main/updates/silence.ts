import type { EventEmitter } from 'node:events'
import type { AppUpdater } from 'electron-updater'

/** The members of `electron-updater` for its requests, which its types leave out. */
interface Requests {
  readonly httpExecutor: {
    addTimeOutHandler(request: EventEmitter & { abort(): void }, fail: (error: Error) => void): void
  }
}

/**
 * Aborts each request of `electron-updater` if the server sends nothing for `silentMs`. The library wants to set its
 * timeout on the socket, which Electron's requests don't expose. Without this limit, a silent server would block all
 * updates until the next start.
 */
export function limitSilence(library: AppUpdater, silentMs: number): void {
  const { httpExecutor } = library as unknown as Requests
  httpExecutor.addTimeOutHandler = (request, fail) => {
    const timer = setTimeout(() => {
      request.abort()
      fail(new Error('le serveur ne répond plus'))
    }, silentMs)
    const stop = () => clearTimeout(timer)
    request.on('response', (response: EventEmitter) => {
      timer.refresh()
      response.on('data', () => timer.refresh())
      for (const end of ['end', 'error', 'close']) response.on(end, stop)
    })
    for (const end of ['abort', 'error', 'close']) request.on(end, stop)
  }
}

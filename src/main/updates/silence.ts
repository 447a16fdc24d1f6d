import type { EventEmitter } from 'node:events'
import type { AppUpdater } from 'electron-updater'

/** The library's own members for its requests, which its types leave out. */
interface Requests {
  readonly httpExecutor: {
    addTimeOutHandler(request: EventEmitter & { abort(): void }, fail: (error: Error) => void): void
  }
}

/**
 * Ends each request of the library whose server says nothing for that long. The library waits for the socket to set a time
 * limit on, and the platform's requests show none: a server that falls silent would end all updates until the next start.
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

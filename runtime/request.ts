/*
 * Sends HTTP and HTTPS requests through Node and reports their progress as events. Headers and
 * body chunks are stored until `end`, which opens the connection, so `setHeader` and `write` must
 * be called before it. A response goes either to the listeners or, if it redirects, into another
 * send with the same stored data. Failure, abort and completion share one flag, so that a request
 * that is over raises no further `error`.
 */
import { EventEmitter } from 'node:events'
import { type IncomingHttpHeaders, type IncomingMessage, type ClientRequest as NodeRequest, request } from 'node:http'
import { request as secureRequest } from 'node:https'
import type { ClientRequestConstructorOptions } from 'electron'
import { system } from './system.ts'

/** Returns a switch of the command line. The browser's rules for hosts and certificates apply here, too. */
const argument = (name: string) => process.argv.find((one) => one.startsWith(`--${name}=`))?.slice(name.length + 3)

function placeOf(url: URL): { hostname: string; port: string } {
  const rules = argument('host-resolver-rules')?.split(',') ?? []
  for (const rule of rules) {
    const [command, host, target = ''] = rule.trim().split(/\s+/)
    if (command === 'MAP' && host === url.hostname) {
      const { hostname, port } = new URL(`http://${target}`)
      return { hostname, port: port || url.port }
    }
  }
  // The fields of a URL are accessors of its prototype, so spreading it in `#send` copies nothing
  // and the URL's own host and port apply.
  return url
}

/** A request of the main process. It has no timeout, and no `socket` on which the application could set one. */
export class ClientRequest extends EventEmitter {
  readonly #url: URL
  readonly #options: ClientRequestConstructorOptions
  readonly #headers = new Map<string, string | string[]>()
  /**
   * Kept after sending, because a followed redirect sends the same chunks again.
   */
  readonly #body: (string | Buffer)[] = []
  #running: NodeRequest | undefined
  #over = false

  constructor(given: ClientRequestConstructorOptions | string) {
    super()
    const options = typeof given === 'string' ? { url: given } : given
    const { protocol = 'http:', hostname = 'localhost', port, path = '/' } = options
    const host = options.host ?? (port === undefined ? hostname : `${hostname}:${port}`)
    this.#url = new URL(options.url ?? `${protocol}//${host}${path}`)
    if (!/^https?:$/.test(this.#url.protocol)) throw new Error('ClientRequest only supports http: and https: protocols')
    this.#options = options
    for (const [name, value] of Object.entries(options.headers ?? {})) this.#headers.set(name, value)
  }

  setHeader(name: string, value: string): void {
    this.#headers.set(name, value)
  }

  write(chunk: string | Buffer): void {
    this.#body.push(chunk)
  }

  end(chunk?: string | Buffer): this {
    if (chunk !== undefined) this.#body.push(chunk)
    if (system.online) this.#send(this.#url)
    else setImmediate(() => this.#fail(new Error('net::ERR_INTERNET_DISCONNECTED')))
    return this
  }

  abort(): void {
    if (this.#over) return
    // Set before `destroy`, whose own error then finds the request over and is not raised.
    this.#over = true
    this.#running?.destroy()
    this.emit('abort')
    this.emit('close')
  }

  #fail(error: Error): void {
    if (this.#over) return
    this.#over = true
    this.emit('error', error)
    this.emit('close')
  }

  #send(url: URL): void {
    const send = url.protocol === 'https:' ? secureRequest : request
    // Only the connection goes to the mapped place. The `host` header and the TLS server name keep
    // the URL's host, and `host` replaces one that the application set.
    const running = send(url, {
      ...placeOf(url),
      method: this.#options.method ?? 'GET',
      headers: { ...Object.fromEntries(this.#headers), host: url.host },
      servername: url.hostname,
      rejectUnauthorized: argument('ignore-certificate-errors-spki-list') === undefined,
    })
    this.#running = running
    running.on('error', (error) => this.#fail(error))
    running.on('response', (response) => this.#take(url, response))
    for (const chunk of this.#body) running.write(chunk)
    running.end()
  }

  #take(url: URL, response: IncomingMessage): void {
    const { statusCode = 0, headers } = response
    // A 3xx status without a location, such as 304, is an ordinary response.
    if (statusCode < 300 || statusCode >= 400 || !headers.location) {
      response.on('close', () => {
        if (!this.#over) this.emit('close')
        this.#over = true
      })
      this.emit('response', response)
      return
    }
    // Discards the body, since an unread one would hold the connection.
    response.resume()
    this.#redirect(statusCode, new URL(headers.location, url), headers)
  }

  #redirect(status: number, target: URL, headers: IncomingHttpHeaders): void {
    // Read again as soon as the `redirect` event returns, so a listener must call `followRedirect`
    // synchronously.
    let follows = (this.#options.redirect ?? 'follow') === 'follow'
    this.followRedirect = () => {
      follows = true
    }
    this.emit('redirect', status, this.#options.method ?? 'GET', target.href, headers)
    // A listener may have aborted the request during the event.
    if (this.#over) return
    if (follows) this.#send(target)
    else this.#fail(new Error('Redirect was cancelled'))
  }

  /** Works only during a `redirect` event. */
  followRedirect: () => void = () => {
    throw new Error('followRedirect() called, but was not waiting for a redirect')
  }
}

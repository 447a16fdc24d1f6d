/*
 * Sends HTTP and HTTPS requests through Node behind Electron's `ClientRequest` events. The
 * constructor opens the request, with the target address taken from the command line's host rules
 * where one matches. Each response first passes through `#answer`, which checks the server's
 * certificate, then raises either `response` or `redirect`. Writing, ending and aborting go
 * straight to the Node request.
 */
import { createHash, X509Certificate } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { type IncomingMessage, type ClientRequest as NodeRequest, request as plain } from 'node:http'
import { request as secure } from 'node:https'
import type { TLSSocket } from 'node:tls'
import type { ClientRequestConstructorOptions } from 'electron'
import { system } from './system.ts'

/**
 * The 3 stands for the two dashes and the equals sign around the name. If a switch is repeated,
 * the first one counts.
 */
const switchValue = (name: string) => process.argv.find((arg) => arg.startsWith(`--${name}=`))?.slice(name.length + 3)

/** Where a host name leads, by the switch that Chromium has for it. */
function mapped(host: string): { hostname: string; port?: string } | undefined {
  const rules = switchValue('host-resolver-rules')?.matchAll(/MAP (\S+) ([^\s:,]+):?(\d*)/g) ?? []
  const [, , hostname, port] = [...rules].find(([, name]) => name === host) ?? []
  return hostname ? { hostname, ...(port && { port }) } : undefined
}

/** Whether the command line vouches for the server's key, as Chromium lets it do. */
function isVouched(socket: TLSSocket): boolean {
  // The digest covers only the public key, not the certificate, so a renewed certificate with the
  // same key still matches.
  const key = new X509Certificate(socket.getPeerCertificate().raw).publicKey.export({ type: 'spki', format: 'der' })
  const known = switchValue('ignore-certificate-errors-spki-list')?.split(',') ?? []
  return known.includes(createHash('sha256').update(key).digest('base64'))
}

/** A request of the main process. Unlike Node's it has no `socket` event, and tells of a redirection before it follows it. */
export class ClientRequest extends EventEmitter {
  readonly #request: NodeRequest
  readonly #follows: boolean

  constructor(options: ClientRequestConstructorOptions) {
    super()
    const { protocol = 'http:', hostname = '', port, path = '/', method = 'GET', headers, redirect } = options
    this.#follows = redirect !== 'manual'
    const isSecure = protocol === 'https:'
    // A mapping changes only where the connection goes. `Host` and `servername` keep the requested
    // name, so the server sees the name the caller asked for. An unverified certificate doesn't
    // end the handshake, because `#answer` decides about it.
    this.#request = (isSecure ? secure : plain)({
      ...{ protocol, hostname, port, path, method, ...mapped(hostname) },
      headers: { ...(headers as Record<string, string>), Host: port ? `${hostname}:${port}` : hostname },
      ...(isSecure && { servername: hostname, rejectUnauthorized: false }),
    })
    this.#request.on('response', (response) => this.#answer(response, `${protocol}//${hostname}${path}`))
    this.#request.on('error', (error) => this.emit('error', error))
    this.#request.on('close', () => this.emit('close'))
    if (!system.online) this.#request.destroy(new Error('net::ERR_INTERNET_DISCONNECTED'))
  }

  #answer(response: IncomingMessage, from: string): void {
    const { socket, statusCode = 0, headers } = response
    // Only TLS sockets have `authorized`, so plain HTTP skips this check.
    if ('authorized' in socket && !socket.authorized && !isVouched(socket as TLSSocket)) {
      this.#request.destroy(new Error('net::ERR_CERT_AUTHORITY_INVALID'))
      return
    }
    // A 3xx status without a `location`, such as 304, is an ordinary response.
    if (statusCode < 300 || statusCode >= 400 || !headers.location) {
      this.emit('response', response)
      return
    }
    // Nothing of this system follows one by itself so far.
    if (this.#follows) throw new Error('Redirections are followed by hand only.')
    this.emit('redirect', statusCode, 'GET', new URL(headers.location, from).href, headers)
    this.abort()
  }

  setHeader(name: string, value: string): void {
    this.#request.setHeader(name, value)
  }

  write(chunk: string | Buffer): void {
    this.#request.write(chunk)
  }

  end(chunk?: string | Buffer): this {
    this.#request.end(chunk)
    return this
  }

  abort(): void {
    this.#request.destroy()
    this.emit('abort')
  }
}

import { once } from 'node:events'
import { type IncomingMessage, request as requestPlainly } from 'node:http'
import { request as requestSecurely } from 'node:https'
import { connect, isIPv6, type LookupFunction, type Socket } from 'node:net'

/** The allowed way to a host. */
export interface Route {
  /** The only addresses to which the connection may be made. */
  readonly addresses: readonly string[]
  /** The system's proxies for the host, in the format `PROXY proxy.example:8080; DIRECT`. */
  readonly proxies: string
}

const DIRECT = 'DIRECT'
const SCHEMES: Readonly<Record<string, string>> = { PROXY: 'http', HTTPS: 'https' }
const OK = 200
/** How long a proxy may take to answer before the next one is tried. */
const PROXY_MS = 20_000

/** Connects through the first of the system's proxies that works. */
export function connectTo({ addresses, proxies }: Route, port: number, signal: AbortSignal): Promise<Socket> {
  const ways = proxies.split(';').map((way) => way.trim())
  const known = ways.filter((way) => way === DIRECT || SCHEMES[way.split(/\s/)[0] ?? ''])
  return firstOf(known.length > 0 ? known : [DIRECT], signal, (way) => {
    if (way === DIRECT) return connectDirectly(addresses, port, signal)
    const [kind = '', place] = way.split(/\s+/)
    // Many proxies don't support IPv6, so IPv4 addresses are tried first.
    const inOrder = [...addresses].sort((one, other) => Number(isIPv6(one)) - Number(isIPv6(other)))
    return firstOf(inOrder, signal, (address) =>
      openTunnel(`${SCHEMES[kind]}://${place}`, `${isIPv6(address) ? `[${address}]` : address}:${port}`, signal),
    )
  })
}

/** Tries the choices in order until one succeeds. Stops when the connection is cancelled. */
async function firstOf(
  choices: readonly string[],
  signal: AbortSignal,
  attempt: (choice: string) => Promise<Socket>,
): Promise<Socket> {
  let failure: unknown
  for (const choice of choices) {
    try {
      return await attempt(choice)
    } catch (error) {
      signal.throwIfAborted()
      failure = error
    }
  }
  throw failure
}

async function connectDirectly(addresses: readonly string[], port: number, signal: AbortSignal): Promise<Socket> {
  const found = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }))
  // The name isn't resolved again: connections only go to checked addresses. A server may listen on just one.
  const lookup: LookupFunction = (_name, _options, tell) => tell(null, found)
  const server = connect({ host: 'judged', port, lookup, autoSelectFamily: true })
  server.on('error', () => {})
  try {
    await once(server, 'connect', { signal })
    return server
  } catch (error) {
    server.destroy()
    throw error
  }
}

/** Opens a tunnel through a proxy. The proxy gets the checked address, never a name that it would resolve again. */
async function openTunnel(proxy: string, target: string, signal: AbortSignal): Promise<Socket> {
  const send = proxy.startsWith('https:') ? requestSecurely : requestPlainly
  const request = send(proxy, { method: 'CONNECT', path: target, headers: { Host: target }, agent: false })
  request.on('error', () => {})
  request.end()
  try {
    const ends = AbortSignal.any([signal, AbortSignal.timeout(PROXY_MS)])
    const answer: [IncomingMessage, Socket, Buffer] = (await once(request, 'connect', { signal: ends })) as never
    const [{ statusCode }, server, first] = answer
    server.on('error', () => {})
    if (statusCode !== OK) {
      // The request no longer owns the connection, which the proxy may keep open.
      server.destroy()
      throw new Error(`The proxy answered ${statusCode}`)
    }
    server.unshift(first)
    return server
  } catch (error) {
    request.destroy()
    throw error
  }
}

import { once } from 'node:events'
import { type IncomingMessage, request as requestPlainly } from 'node:http'
import { request as requestSecurely } from 'node:https'
import { connect, isIPv6, type LookupFunction, type Socket } from 'node:net'

/** Where a connection may go. */
export interface Route {
  /** It is made to these addresses and no others. */
  readonly addresses: readonly string[]
  /** The system's proxies for it, as in `PROXY proxy.example:8080; DIRECT`. */
  readonly proxies: string
}

const DIRECT = 'DIRECT'
const SCHEMES: Readonly<Record<string, string>> = { PROXY: 'http', HTTPS: 'https' }
const OK = 200
/** A proxy that has not answered by then is passed over. */
const PROXY_MS = 20_000

/** Connects by the first of the system's ways that works. */
export function connectTo({ addresses, proxies }: Route, port: number, signal: AbortSignal): Promise<Socket> {
  const ways = proxies.split(';').map((way) => way.trim())
  const known = ways.filter((way) => way === DIRECT || SCHEMES[way.split(/\s/)[0] ?? ''])
  return firstOf(known.length > 0 ? known : [DIRECT], signal, (way) => {
    if (way === DIRECT) return connectDirectly(addresses, port, signal)
    const [kind = '', place] = way.split(/\s+/)
    // Many proxies have no way to addresses of the newer kind.
    const inOrder = [...addresses].sort((one, other) => Number(isIPv6(one)) - Number(isIPv6(other)))
    return firstOf(inOrder, signal, (address) =>
      openTunnel(`${SCHEMES[kind]}://${place}`, `${isIPv6(address) ? `[${address}]` : address}:${port}`, signal),
    )
  })
}

/** Tries one after the other, as long as the connection is still wanted. */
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
  // Nobody looks the name up again: what was judged is where it goes. A server may listen at one of its addresses alone.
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

/** The proxy is told the address that was judged, never a name that it would look up again. */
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
    if (statusCode !== OK) throw new Error(`The proxy answered ${statusCode}`)
    server.unshift(first)
    return server
  } catch (error) {
    request.destroy()
    throw error
  }
}

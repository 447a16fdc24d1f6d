import { loopbackOrigin, type PreviewTarget } from '../../shared/previews/preview.ts'
import { frenchSpaces, type Lang } from '../../shared/texts/language.ts'

/**
 * The rules for what a previewed page may reach. Its code runs on the person's computer, next to their other services.
 * So every address belongs to a zone: this computer, a private network, or the internet. Only the internet is open to
 * all pages.
 */

export type Zone = 'local' | 'private' | 'public'
/** The result for a request. A refusal names the reason: the zone that isn't open, or a name that can't be resolved. */
export type Verdict = 'allow' | 'local' | 'private' | 'unresolved'

export interface RequestTarget {
  readonly secure: boolean
  readonly host: string
  readonly port: number
  readonly kind: 'ip' | 'localhost' | 'name'
}

/** The addresses of this computer, as `canonicalAddress` returns them. */
export type OwnAddresses = ReadonlySet<string>

/** How many allowed local servers or private services are stored for each folder. */
const MAX_OPENED = 32

export const PORT_QUESTION_QUIET_MS = 1500

/** Returns the origin that the person must confirm before the target is shown, if any. */
export function originToConfirm(target: PreviewTarget, opened: readonly string[]): string | undefined {
  const origin = target.kind === 'url' ? loopbackOrigin(target.url) : undefined
  return origin !== undefined && !opened.includes(origin) ? origin : undefined
}

/** Adds an origin as the newest entry. Beyond `MAX_OPENED` the oldest ones are dropped. */
export function withOrigin(opened: readonly string[], origin: string): string[] {
  return [...opened.filter((one) => one !== origin), origin].slice(-MAX_OPENED)
}

function ipv4Octets(text: string): number[] | undefined {
  const parts = text.split('.')
  if (parts.length !== 4 || !parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)) return undefined
  return parts.map(Number)
}

function ipv6Groups(text: string): number[] | undefined {
  let plain = text.toLowerCase().replace(/%.*$/s, '')
  const lastColon = plain.lastIndexOf(':')
  if (lastColon < 0) return undefined
  const tail = plain.slice(lastColon + 1)
  if (tail.includes('.')) {
    const octets = ipv4Octets(tail)
    if (!octets) return undefined
    const [a = 0, b = 0, c = 0, d = 0] = octets
    plain = `${plain.slice(0, lastColon + 1)}${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}`
  }
  const halves = plain.split('::')
  if (halves.length > 2) return undefined
  const [head = [], rest = []] = halves.map((half) => (half === '' ? [] : half.split(':')))
  if (![...head, ...rest].every((group) => /^[0-9a-f]{1,4}$/.test(group))) return undefined
  const zeros = 8 - head.length - rest.length
  if (halves.length === 2 ? zeros < 1 : zeros !== 0) return undefined
  return [...head, ...Array<string>(zeros).fill('0'), ...rest].map((group) => Number.parseInt(group, 16))
}

/** Returns an IP address in its canonical spelling, or undefined for any other text. */
export function canonicalAddress(text: string): string | undefined {
  const octets = ipv4Octets(text)
  return octets
    ? octets.join('.')
    : ipv6Groups(text)
        ?.map((group) => group.toString(16))
        .join(':')
}

function isPrivateV4([a = 0, b = 0, c = 0]: readonly number[]): boolean {
  return (
    a === 10 ||
    (a === 172 && b >= 16 && b < 32) ||
    (a === 192 && b === 168) ||
    (a === 100 && b >= 64 && b < 128) ||
    (a === 169 && b === 254) ||
    (a === 198 && (b === 18 || b === 19)) ||
    (a === 192 && b === 0 && c === 0) ||
    a >= 240
  )
}

function v4Zone(octets: readonly number[], own: OwnAddresses): Zone {
  if (octets[0] === 127 || octets[0] === 0 || own.has(octets.join('.'))) return 'local'
  return isPrivateV4(octets) ? 'private' : 'public'
}

const octetsOf = (high: number, low: number) => [high >> 8, high & 255, low >> 8, low & 255]

export function addressZone(ip: string, own: OwnAddresses): Zone | undefined {
  const octets = ipv4Octets(ip)
  if (octets) return v4Zone(octets, own)
  const groups = ipv6Groups(ip)
  if (!groups) return undefined
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0] = groups
  const startsEmpty = a === 0 && b === 0 && c === 0 && d === 0
  if (startsEmpty && e === 0 && f === 0 && g === 0 && h <= 1) return 'local'
  if (own.has(canonicalAddress(ip) ?? '')) return 'local'
  const carriesV4 = (e === 0 && f === 0xffff) || (e === 0xffff && f === 0) || (e === 0 && f === 0 && g >= 0x100)
  if (startsEmpty && carriesV4) return v4Zone(octetsOf(g, h), own)
  // NAT64 and 6to4 addresses never lead to this computer, but may lead to a private network.
  const isNat64 = a === 0x64 && b === 0xff9b && c === 0 && d === 0 && e === 0 && f === 0
  if (isNat64) return v4Zone(octetsOf(g, h), own) === 'public' ? 'public' : 'private'
  if (a === 0x2002) return v4Zone(octetsOf(b, c), own) === 'public' ? 'public' : 'private'
  const isPrivate = (a === 0x64 && b === 0xff9b && c === 1) || (a & 0xfe00) === 0xfc00 || (a & 0xff80) === 0xfe80
  return isPrivate ? 'private' : 'public'
}

/** Returns the nearest zone of a name's addresses. */
export function addressesZone(addresses: readonly string[], own: OwnAddresses): Zone | 'unresolved' {
  const zones = addresses.map((address) => addressZone(address, own))
  if (zones.includes('local')) return 'local'
  if (zones.includes('private')) return 'private'
  return zones.length === 0 || zones.includes(undefined) ? 'unresolved' : 'public'
}

/** Returns the target for a host name or address, with or without brackets. */
export function hostTarget(name: string, port: number, secure: boolean): RequestTarget {
  const host = name.toLowerCase().replace(/^\[(.*)\]$/, '$1')
  if (host.includes(':') || ipv4Octets(host)) return { secure, host, port, kind: 'ip' }
  const plain = host.replace(/\.$/, '')
  const isLocal = plain === 'localhost' || plain.endsWith('.localhost')
  return { secure, host: plain, port, kind: isLocal ? 'localhost' : 'name' }
}

/** Returns the target of a request. Undefined if it needs no network: files of the folder, `data:` and `blob:`. */
export function requestTarget(address: string): RequestTarget | undefined {
  const url = URL.parse(address)
  const secure = url?.protocol === 'https:' || url?.protocol === 'wss:'
  if (!url || !(secure || url.protocol === 'http:' || url.protocol === 'ws:')) return undefined
  return hostTarget(url.hostname, Number(url.port) || (secure ? 443 : 80), secure)
}

/** Returns the target's zone. Undefined for a name, which must be resolved first. */
export function targetZone({ kind, host }: RequestTarget, own: OwnAddresses): Zone | undefined {
  if (kind === 'localhost') return 'local'
  return kind === 'ip' ? addressZone(host, own) : undefined
}

const bracketed = (host: string) => (host.includes(':') ? `[${host}]` : host)

/** Returns the key under which a service of a private network is allowed. */
function privateKey({ secure, host, port }: RequestTarget): string {
  return `${secure ? 'https' : 'http'}://${bracketed(host)}:${port}`
}

/** Decides about a request. An open local port counts for every host name, a private service only for its own. */
export function requestVerdict(
  target: RequestTarget,
  zone: Zone | 'unresolved' | undefined,
  origins: readonly string[],
  services: readonly string[],
): Verdict {
  if (zone === 'public') return 'allow'
  if (zone === 'local') {
    const isOpen = (origin: string) => {
      const open = requestTarget(origin)
      return open?.secure === false && open.port === target.port
    }
    return !target.secure && origins.some(isOpen) ? 'allow' : 'local'
  }
  if (zone === 'private') return services.includes(privateKey(target)) ? 'allow' : 'private'
  return 'unresolved'
}

/** Whether a frame must not load the address. Frames only get what previews may show. Names are checked later. */
export function subframeRefused(address: string, opened: readonly string[], own: OwnAddresses): boolean {
  const target = requestTarget(address)
  const zone = target && targetZone(target, own)
  return target !== undefined && zone !== undefined && requestVerdict(target, zone, opened, []) !== 'allow'
}

interface ServiceQuestion {
  readonly kind: 'local' | 'private'
  /** The address as the person reads it. */
  readonly address: string
  /** The key that is allowed after a yes. */
  readonly grant: string
  /** The key that is stored after a no. */
  readonly key: string
}

/** Returns the question for a service that is not open, or undefined if it can't be allowed. */
export function serviceQuestion(target: RequestTarget, kind: 'local' | 'private'): ServiceQuestion | undefined {
  const { secure, host, port } = target
  if (!Number.isInteger(port) || port < 1 || port > 65_535) return undefined
  const address = `${bracketed(host)}:${port}`
  if (kind === 'private') {
    const grant = privateKey(target)
    return { kind, address: secure ? `https://${address}` : address, grant, key: `private:${grant}` }
  }
  const grant = secure ? undefined : loopbackOrigin(`http://${address}`)
  return grant === undefined ? undefined : { kind, address, grant, key: `local:${port}` }
}

export function latestInput(times: readonly (number | null | undefined)[]): number | undefined {
  const known = times.filter((time) => typeof time === 'number' && Number.isFinite(time)) as number[]
  return known.length > 0 ? Math.max(...known) : undefined
}

/** Whether the person has paused. A question that a page causes must not appear while they click or type. */
export function quietForQuestion(lastInput: number | undefined, now: number): boolean {
  return lastInput === undefined || now - lastInput >= PORT_QUESTION_QUIET_MS
}

const NOTICES = {
  private: {
    fr: 'Aperçu : requête vers {origin} bloquée. Ce service du réseau local n’a pas été autorisé pour ce dossier : autorisez-le quand l’appli le demande.',
    en: 'Preview: request to {origin} blocked. This service of the local network was not allowed for this folder: allow it when the app asks.',
  },
  local: {
    fr: 'Aperçu : requête vers {origin} bloquée. Ce service de l’ordinateur n’a pas été ouvert dans l’aperçu : ouvrez-le d’abord dans l’aperçu pour le permettre.',
    en: 'Preview: request to {origin} blocked. This service of the computer was not opened in the preview: open it in the preview first to allow it.',
  },
  unresolved: {
    fr: 'Aperçu : requête vers {origin} bloquée. Son adresse est introuvable d’ici.',
    en: 'Preview: request to {origin} blocked. Its address cannot be found from here.',
  },
} as const

const DOWNLOAD_NOTICE = {
  fr: 'Aperçu : téléchargement bloqué. Ouvrez la page dans le navigateur pour recevoir le fichier.',
  en: 'Preview: download blocked. Open the page in the browser to get the file.',
}

/** Returns the message for the Code page's console about a blocked download. */
export function blockedDownloadNotice(lang: Lang): string {
  return lang === 'fr' ? frenchSpaces(DOWNLOAD_NOTICE.fr) : DOWNLOAD_NOTICE.en
}

/** Returns the message for the Code page's console about a blocked request. */
export function blockedRequestNotice(origin: string, why: Exclude<Verdict, 'allow'>, lang: Lang): string {
  const text = NOTICES[why][lang]
  return (lang === 'fr' ? frenchSpaces(text) : text).replace('{origin}', () => origin)
}

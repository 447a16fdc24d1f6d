import { LOCAL_DEV_ORIGIN, PROD_ORIGIN, STAGING_ORIGIN } from '../config.ts'

type Environment = Readonly<Record<string, string | undefined>>

/** The chat site that the windows load, and the origins that count as the site. Set once at launch. */
export interface Site {
  readonly origin: string
  /** Always contains `origin`. */
  readonly allowedOrigins: readonly string[]
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']
const GATE_KEY = /^[A-Za-z0-9_.~-]{8,256}$/

/** Returns the origin of a development server on this computer, or undefined for any other address. */
function localDevOrigin(text: string): string | undefined {
  const url = URL.parse(text)
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return undefined
  // An empty query or fragment leaves `search` and `hash` empty, so "?" and "#" are searched in the address.
  if (url.username || url.password || /[?#]/.test(url.href) || url.pathname !== '/') return undefined
  return LOOPBACK_HOSTS.includes(url.hostname) ? url.origin : undefined
}

/** Returns the site to load. An installed build ignores the environment, so it can't be pointed at another site. */
export function resolveSite(environment: Environment, installed: boolean): Site {
  if (installed) return { origin: PROD_ORIGIN, allowedOrigins: [PROD_ORIGIN] }
  const wanted = (environment.KIVOAI_SITE ?? '').trim().toLowerCase()
  const known = [PROD_ORIGIN, STAGING_ORIGIN]
  if (wanted === 'staging') return { origin: STAGING_ORIGIN, allowedOrigins: known }
  const local = wanted === 'local' ? LOCAL_DEV_ORIGIN : localDevOrigin(wanted)
  if (local) return { origin: local, allowedOrigins: [...known, local] }
  return { origin: PROD_ORIGIN, allowedOrigins: known }
}

/** Returns the login page of the staging site for developers, or undefined without a valid key. */
export function stagingGateUrl(environment: Environment, packaged: boolean, origin: string): string | undefined {
  if (packaged || origin !== STAGING_ORIGIN) return undefined
  const key = (environment.KIVOAI_DESKTOP_STAGING_KEY ?? '').trim()
  return GATE_KEY.test(key) ? `${STAGING_ORIGIN}/__staging_gate?k=${encodeURIComponent(key)}` : undefined
}

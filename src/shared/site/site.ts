import { LOCAL_DEV_ORIGIN, PROD_ORIGIN, STAGING_ORIGIN } from '../config.ts'

type Environment = Readonly<Record<string, string | undefined>>

/** Which chat site the windows load, and which origins count as the site. Fixed once at launch. */
export interface Site {
  readonly origin: string
  /** Always holds `origin`. */
  readonly allowedOrigins: readonly string[]
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']
const GATE_KEY = /^[A-Za-z0-9_.~-]{8,256}$/

/** The origin of a development server on this computer, or nothing for any other address. */
function localDevOrigin(text: string): string | undefined {
  const url = URL.parse(text)
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return undefined
  // An empty query or fragment leaves `search` and `hash` empty, so the marks themselves are looked for.
  if (url.username || url.password || /[?#]/.test(url.href) || url.pathname !== '/') return undefined
  return LOOPBACK_HOSTS.includes(url.hostname) ? url.origin : undefined
}

/** The installed build never reads the environment: nobody can point it at another site. */
export function resolveSite(environment: Environment, installed: boolean): Site {
  if (installed) return { origin: PROD_ORIGIN, allowedOrigins: [PROD_ORIGIN] }
  const wanted = (environment.KIVOAI_SITE ?? '').trim().toLowerCase()
  const known = [PROD_ORIGIN, STAGING_ORIGIN]
  if (wanted === 'staging') return { origin: STAGING_ORIGIN, allowedOrigins: known }
  const local = wanted === 'local' ? LOCAL_DEV_ORIGIN : localDevOrigin(wanted)
  if (local) return { origin: local, allowedOrigins: [...known, local] }
  return { origin: PROD_ORIGIN, allowedOrigins: known }
}

/** The page in front of the staging site that lets a developer in, or nothing when there is no usable key. */
export function stagingGateUrl(environment: Environment, packaged: boolean, origin: string): string | undefined {
  if (packaged || origin !== STAGING_ORIGIN) return undefined
  const key = (environment.KIVOAI_DESKTOP_STAGING_KEY ?? '').trim()
  return GATE_KEY.test(key) ? `${STAGING_ORIGIN}/__staging_gate?k=${encodeURIComponent(key)}` : undefined
}

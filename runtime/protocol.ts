import type { CustomScheme } from 'electron'

/**
 * The application's own schemes. Chromium doesn't know them, so it loads `kivo-x://app/a` as
 * `https://app.kivo-x.invalid/a`. Every address is converted on its way between the application and Chromium.
 */
const schemes = new Set<string>()
const SUFFIX = '.invalid'

export const protocol = {
  registerSchemesAsPrivileged(custom: CustomScheme[]): void {
    for (const { scheme } of custom) schemes.add(scheme)
  },
}

export function isOwnScheme(scheme: string): boolean {
  return schemes.has(scheme)
}

export function ownSchemes(): string[] {
  return [...schemes]
}

/** Converts an address of the application for Chromium. */
export function toChromium(address: string): string {
  const parts = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]*)(.*)$/is.exec(address)
  const scheme = parts?.[1]?.toLowerCase()
  if (!parts || !scheme || !schemes.has(scheme)) return address
  return `https://${parts[2] || 'none'}.${scheme}${SUFFIX}${parts[3]}`
}

/** Converts an address of Chromium for the application. */
export function fromChromium(address: string): string {
  const parts = /^https:\/\/([^/?#]*)\.([a-z0-9+-]+)\.invalid(.*)$/s.exec(address)
  if (!parts?.[2] || !schemes.has(parts[2])) return address
  return `${parts[2]}://${parts[1] === 'none' ? '' : parts[1]}${parts[3]}`
}

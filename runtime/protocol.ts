import type { CustomScheme } from 'electron'

/**
 * An installed Chromium knows no schemes but its own. A page of `kivo-x://app/a` lives at `https://app.kivo-x.invalid/a`
 * inside it; everything that the application sees or says is translated here.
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

/** The address under which Chromium finds a page. */
export function toChromium(address: string): string {
  const parts = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]*)(.*)$/is.exec(address)
  const scheme = parts?.[1]?.toLowerCase()
  if (!parts || !scheme || !schemes.has(scheme)) return address
  return `https://${parts[2] || 'none'}.${scheme}${SUFFIX}${parts[3]}`
}

/** The address that the application knows. */
export function fromChromium(address: string): string {
  const parts = /^https:\/\/([^/?#]*)\.([a-z0-9+-]+)\.invalid(.*)$/s.exec(address)
  if (!parts?.[2] || !schemes.has(parts[2])) return address
  return `${parts[2]}://${parts[1] === 'none' ? '' : parts[1]}${parts[3]}`
}

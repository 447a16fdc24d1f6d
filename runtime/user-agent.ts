import { execFileSync } from 'node:child_process'

let version: string | undefined
let fallback: string | undefined

/** Returns the version of the installed Chromium, which is read only once. */
export function chromiumVersion(): string {
  version ??=
    /\d+(\.\d+){3}/.exec(execFileSync('chromium', ['--version'], { stdio: 'pipe' }).toString())?.[0] ?? '0.0.0.0'
  return version
}

/** Returns the user agent for sessions that have none of their own. */
export function defaultUserAgent(): string {
  const major = chromiumVersion().split('.')[0]
  fallback ??= `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Electron/${process.versions.electron} Safari/537.36`
  return fallback
}

export function setDefaultUserAgent(userAgent: string): void {
  fallback = userAgent
}

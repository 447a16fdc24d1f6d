import { appendFileSync, existsSync, mkdirSync, renameSync, statSync, writeSync } from 'node:fs'
import { join } from 'node:path'

type Level = 'INFO' | 'WARN' | 'ERROR' | 'DEBUG'

const MAX_BYTES = 1_048_576
/** How many characters one run may write, so that a refusal that repeats for days can't fill the disk. */
const MAX_RUN = 32 * MAX_BYTES
const MAX_URL_CHARACTERS = 200

let file: string | undefined
let left = MAX_RUN

function partText(part: unknown): string {
  try {
    if (typeof part === 'string') return part
    if (part instanceof Error) return `${part.name}: ${part.message}`
    return JSON.stringify(part) ?? ''
  } catch {
    // Some values have no text, for example a record that refers to itself, a BigInt or a getter that throws.
    return '(illisible)'
  }
}

function write(level: Level, parts: readonly unknown[]): void {
  const line = `${new Date().toISOString()} ${level} ${parts.map(partText).join(' ')}\n`
  if (process.env.KIVOAI_DESKTOP_LOG_STDOUT === '1') {
    try {
      // `process.stdout.write` would raise an error event later if the pipe is closed, and that would end the process.
      writeSync(1, line)
    } catch {}
  }
  if (!file) return
  const isFull = left < line.length
  left -= line.length
  try {
    appendFileSync(
      file,
      isFull ? `${new Date().toISOString()} WARN journal trop long, arrêté jusqu’au prochain démarrage\n` : line,
    )
  } catch {}
  if (isFull) file = undefined
}

/** Opens the log in that folder. If that fails, the process goes on without a log file. */
export function initLog(folder: string): void {
  file = undefined
  left = MAX_RUN
  try {
    mkdirSync(folder, { recursive: true })
    const path = join(folder, 'main.log')
    if (existsSync(path) && statSync(path).size > MAX_BYTES) renameSync(path, `${path}.old`)
    file = path
  } catch {}
}

/** The log of the process. Its messages are French, addresses go through `safeUrl`, page content is never logged. */
export const log = {
  info: (...parts: unknown[]) => write('INFO', parts),
  warn: (...parts: unknown[]) => write('WARN', parts),
  error: (...parts: unknown[]) => write('ERROR', parts),
  debug: (...parts: unknown[]) => {
    if (process.env.KIVOAI_DESKTOP_DEBUG === '1') write('DEBUG', parts)
  },
}

/** Returns an address as it may be logged: without credentials, query and fragment. */
export function safeUrl(address: string): string {
  const url = URL.parse(address)
  if (!url) return '(adresse illisible)'
  // Without a host, the path is the content itself (`data:`, `javascript:`) or a mail address (`mailto:`).
  if (!url.host && url.protocol !== 'file:') return url.protocol
  return `${url.protocol}//${url.host}${url.pathname}`.slice(0, MAX_URL_CHARACTERS)
}

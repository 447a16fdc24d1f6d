import { appendFileSync, existsSync, mkdirSync, renameSync, statSync, writeSync } from 'node:fs'
import { join } from 'node:path'

type Level = 'INFO' | 'WARN' | 'ERROR' | 'DEBUG'

const MAX_BYTES = 1_048_576
/** What one run may write, in characters: a page that is refused the same thing for days would else fill the disk. */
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
    // A record that refers to itself, a BigInt, a getter that throws: the line still tells that something stood here.
    return '(illisible)'
  }
}

function write(level: Level, parts: readonly unknown[]): void {
  const line = `${new Date().toISOString()} ${level} ${parts.map(partText).join(' ')}\n`
  if (process.env.KIVOAI_DESKTOP_LOG_STDOUT === '1') {
    try {
      // Not `process.stdout.write`: on a closed pipe that raises an error event later, which would end the process.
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

/** Prepares the log in that folder. When that fails, the process goes on without a log file. */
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

/** The one log of the process. Its phrases are French; addresses go through `safeUrl`; page content never enters it. */
export const log = {
  info: (...parts: unknown[]) => write('INFO', parts),
  warn: (...parts: unknown[]) => write('WARN', parts),
  error: (...parts: unknown[]) => write('ERROR', parts),
  debug: (...parts: unknown[]) => {
    if (process.env.KIVOAI_DESKTOP_DEBUG === '1') write('DEBUG', parts)
  },
}

/** The form in which an address may be logged: no credentials, no query, no fragment. */
export function safeUrl(address: string): string {
  const url = URL.parse(address)
  if (!url) return '(adresse illisible)'
  // Without a host the path is the content itself (`data:`, `javascript:`) or a person's address (`mailto:`).
  if (!url.host && url.protocol !== 'file:') return url.protocol
  return `${url.protocol}//${url.host}${url.pathname}`.slice(0, MAX_URL_CHARACTERS)
}

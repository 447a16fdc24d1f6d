import { fromChromium } from '../protocol.ts'

/** What a page's console says, in the application's words. */
export interface ConsoleLine {
  level: 'info' | 'warning' | 'error' | 'debug'
  message: string
  sourceId: string
  lineNumber: number
}

interface Place {
  functionName?: string
  url?: string
  lineNumber?: number
}

/** Each line of a page comes through it (`../page/console.ts`). */
const OWN_FUNCTION = 'runtimeConsole'

const LEVELS: Record<string, ConsoleLine['level']> = {
  warning: 'warning',
  error: 'error',
  assert: 'error',
  debug: 'debug',
}

/** Lines count from 0 in Chromium. */
function line(level: string, message: string, { url = '', lineNumber = -1 }: Place = {}): ConsoleLine {
  return { level: LEVELS[level] ?? 'info', message, sourceId: fromChromium(url), lineNumber: lineNumber + 1 }
}

/** What a script wrote there. */
export function written(params: {
  type: string
  args: { value?: unknown; description?: string }[]
  stackTrace?: { callFrames: Place[] }
}): ConsoleLine {
  const text = params.args.map(({ value, description }) => description ?? String(value)).join(' ')
  const frames = params.stackTrace?.callFrames
  return line(
    params.type,
    text,
    frames?.find(({ functionName }) => functionName !== OWN_FUNCTION),
  )
}

/** An error that no script caught. */
export function thrown({
  exceptionDetails,
}: {
  exceptionDetails: Place & { text: string; exception?: { description?: string } }
}): ConsoleLine {
  const { exception, text } = exceptionDetails
  return line('error', `${text} ${exception?.description?.split('\n')[0] ?? ''}`.trim(), exceptionDetails)
}

/**
 * What Chromium itself adds, of requests that failed for example. Of one thing Electron says nothing: only a whole browser asks
 * each server for an icon that no page names.
 */
export function added({ entry }: { entry: Place & { level: string; text: string } }): ConsoleLine | undefined {
  if (entry.url && URL.parse(entry.url)?.pathname === '/favicon.ico') return
  return line(entry.level, entry.text, entry)
}

import { fromChromium } from '../protocol.ts'

/** A line of a page's console, as the application receives it. */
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

/** The function through which the console calls of a page run (`../page/console.ts`). Stack traces contain it. */
const OWN_FUNCTION = 'runtimeConsole'

const LEVELS: Record<string, ConsoleLine['level']> = {
  warning: 'warning',
  error: 'error',
  assert: 'error',
  debug: 'debug',
}

/** Makes a console line. Chromium counts lines from 0, the application from 1. */
function line(level: string, message: string, { url = '', lineNumber = -1 }: Place = {}): ConsoleLine {
  return { level: LEVELS[level] ?? 'info', message, sourceId: fromChromium(url), lineNumber: lineNumber + 1 }
}

/** Converts a line that a script wrote. */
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

/** Converts an error that no script caught. */
export function thrown({
  exceptionDetails,
}: {
  exceptionDetails: Place & { text: string; exception?: { description?: string } }
}): ConsoleLine {
  const { exception, text } = exceptionDetails
  return line('error', `${text} ${exception?.description?.split('\n')[0] ?? ''}`.trim(), exceptionDetails)
}

/**
 * Converts a line that Chromium itself adds, for example about a failed request. Returns undefined for `/favicon.ico`,
 * because a full browser requests it from every server and Electron does not.
 */
export function added({ entry }: { entry: Place & { level: string; text: string } }): ConsoleLine | undefined {
  if (entry.url && URL.parse(entry.url)?.pathname === '/favicon.ico') return
  return line(entry.level, entry.text, entry)
}

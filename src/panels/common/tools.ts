import { t } from './texts.ts'

export function baseName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

export function dirName(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

/** Calls once, that long after the last call, with its arguments. */
export function debounce<Args extends readonly unknown[]>(run: (...args: Args) => void, ms: number) {
  let timer: number | undefined
  return (...args: Args) => {
    clearTimeout(timer)
    timer = window.setTimeout(() => run(...args), ms)
  }
}

/** Runs it never twice at once: asked meanwhile, it runs once more afterwards, however often it was asked. */
export function oneAtATime(run: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | undefined
  let again = false
  const work = async () => {
    try {
      while (again) {
        again = false
        await run()
      }
    } finally {
      running = undefined
    }
  }
  return () => {
    again = true
    running ??= work()
    return running
  }
}

export interface Changes {
  readonly paths: ReadonlySet<string>
  /** So much changed that nobody named it. */
  readonly all: boolean
}

/**
 * Hands over what changed in a burst of events, all of it at once, when the burst is over. What changes while that is
 * worked on waits for its end: on a slow disk it would pile up.
 */
export function gatherChanges(run: (changes: Changes) => void | Promise<void>, ms: number) {
  let paths = new Set<string>()
  let all = false
  const hand = oneAtATime(async () => {
    const changes = { paths, all }
    paths = new Set()
    all = false
    await run(changes)
  })
  const soon = debounce(() => void hand(), ms)
  return (event: { readonly paths: readonly string[]; readonly all?: boolean }) => {
    for (const path of event.paths) paths.add(path)
    all ||= event.all === true
    soon()
  }
}

const MINUTE = 60
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** How long ago a time in seconds was. */
export function relativeTime(seconds: number): string {
  const age = Math.max(0, Date.now() / 1000 - seconds)
  if (age < MINUTE) return t('time.now')
  if (age < HOUR) return t('time.minutes', { n: Math.floor(age / MINUTE) })
  if (age < DAY) return t('time.hours', { n: Math.floor(age / HOUR) })
  if (age < 2 * DAY) return t('time.yesterday')
  if (age < 30 * DAY) return t('time.days', { n: Math.floor(age / DAY) })
  return new Date(seconds * 1000).toLocaleDateString()
}

import { t } from './texts.ts'

export function baseName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}

export function dirName(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

/** Returns a function that calls `run` only `ms` after its last call, with the arguments of that call. */
export function debounce<Args extends readonly unknown[]>(run: (...args: Args) => void, ms: number) {
  let timer: number | undefined
  return (...args: Args) => {
    clearTimeout(timer)
    timer = window.setTimeout(() => run(...args), ms)
  }
}

/** Returns a function that never runs `run` twice at once. Calls during a run cause one more run afterwards. */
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
  /** True when so much has changed that the event names no paths. */
  readonly all: boolean
}

/**
 * Collects the changes of a burst of events and passes them to `run` together. Changes during a run wait for its end,
 * because runs would pile up on a slow disk.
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

/** Returns how long ago a time was. `seconds` is a Unix time. */
export function relativeTime(seconds: number): string {
  const age = Math.max(0, Date.now() / 1000 - seconds)
  if (age < MINUTE) return t('time.now')
  if (age < HOUR) return t('time.minutes', { n: Math.floor(age / MINUTE) })
  if (age < DAY) return t('time.hours', { n: Math.floor(age / HOUR) })
  if (age < 2 * DAY) return t('time.yesterday')
  if (age < 30 * DAY) return t('time.days', { n: Math.floor(age / DAY) })
  return new Date(seconds * 1000).toLocaleDateString()
}

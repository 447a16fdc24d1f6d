/** What the agents of one window do. Only the application sets it, never the page. */
export interface KivoActivity {
  /** The number of connections with an open turn, permission request or question. */
  working?: number
  /** The number of permission requests and questions that wait for the person. */
  waiting?: number
  places?: readonly KivoPlace[]
  /** True while the application keeps the computer awake for the agents. */
  awake?: boolean
}

export interface KivoPlace {
  name: string
  /** `waiting` means for a permission; `asking` means that only questions are open. */
  state: 'waiting' | 'asking' | 'working'
}

interface KivoLabels {
  working: string
  waiting: string
  asking: string
  /** Contains `{count}`. */
  folders: string
  /** The three `place…` texts contain `{folder}`. */
  placeWorking: string
  placeWaiting: string
  placeAsking: string
  awake: string
}

interface KivoIndicator {
  state: 'waiting' | 'working' | ''
  text: string
  title: string
}

export function sameActivity(a: KivoActivity | null, b: KivoActivity | null): boolean {
  const facts = (activity: KivoActivity | null) =>
    JSON.stringify([activity?.working ?? 0, activity?.waiting ?? 0, activity?.awake ?? false, activity?.places ?? []])
  return facts(a) === facts(b)
}

/** Returns what the title strip shows about the agents: where they wait for the person, or else where they work. */
export function kivoIndicator(activity: KivoActivity | null, labels: KivoLabels): KivoIndicator {
  const waiting = (activity?.waiting ?? 0) > 0
  if (!activity || (!waiting && !((activity.working ?? 0) > 0))) return { state: '', text: '', title: '' }
  const places = activity.places ?? []
  const shown = waiting ? places.filter(({ state }) => state !== 'working') : places
  const where = shown.length > 1 ? labels.folders.replace('{count}', String(shown.length)) : shown[0]?.name
  const asks = shown.length > 0 && shown.every(({ state }) => state === 'asking')
  const head = waiting ? (asks ? labels.asking : labels.waiting) : labels.working
  const text = where ? `${head} · ${where}` : head
  const ofPlace = { waiting: labels.placeWaiting, asking: labels.placeAsking, working: labels.placeWorking }
  // `replace` takes a function here, because `$&` in a folder's name would otherwise be expanded.
  const lines = places.map(({ name, state }) => ofPlace[state].replace('{folder}', () => name))
  if (activity.awake && labels.awake) lines.push(labels.awake)
  return { state: waiting ? 'waiting' : 'working', text, title: lines.join('\n') || text }
}

/** What the agent does in one window; only the application fills it. */
export interface KivoActivity {
  /** Connections with a turn, a permission or a question in progress. */
  working?: number
  /** Permissions and questions that wait for the person. */
  waiting?: number
  places?: readonly KivoPlace[]
  /** The computer is kept awake for it. */
  awake?: boolean
}

export interface KivoPlace {
  name: string
  /** It waits for a permission, or only has questions. */
  state: 'waiting' | 'asking' | 'working'
}

interface KivoLabels {
  working: string
  waiting: string
  asking: string
  /** With `{count}`. */
  folders: string
  /** With `{folder}`. */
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

/** What the title strip says of the agent: where it waits for the person, or else where it works. */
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
  // A function, since a folder may be called `$&`.
  const lines = places.map(({ name, state }) => ofPlace[state].replace('{folder}', () => name))
  if (activity.awake && labels.awake) lines.push(labels.awake)
  return { state: waiting ? 'waiting' : 'working', text, title: lines.join('\n') || text }
}

import { desktopApp } from './bridge.ts'
import type { Chat } from './chats.ts'
import type { Transcript } from './turn.ts'

/** A question that names a time, such as « Raconte pendant 20 s », gets an answer that takes that long. */
const SECONDS = /\b(\d{1,3}) s\b/
const PIECE_MS = 50

/** The answers in progress, with their start times. They continue while the person looks at other pages. */
const writing = new Map<string, { id: string; since: number }>()

function report(): void {
  desktopApp()?.desktop.setActivity([...writing.values()].map(({ id }) => ({ id, kind: 'answer' })))
}

/** Returns when the answer started. Reports its start and its end to the application. */
function begin(key: string, id: string, ms: number): number {
  const known = writing.get(key)
  if (known) return known.since
  const since = Date.now()
  writing.set(key, { id, since })
  report()
  setTimeout(() => {
    writing.delete(key)
    localStorage.setItem(key, 'yes')
    report()
  }, ms)
  return since
}

/** Shows a conversation. The last answer appears piece by piece if its question names a time, but only once. */
export function tellInTime(transcript: Transcript, { id, messages }: Chat): void {
  const [question, answer] = messages.slice(-2)
  const ms = Number(SECONDS.exec(question?.text ?? '')?.[1] ?? 0) * 1000
  const key = `written:${id}:${messages.length}`
  if (!answer || ms === 0 || localStorage.getItem(key)) {
    transcript.tell(messages)
    return
  }
  transcript.tell(messages.slice(0, -1))
  const since = begin(key, id, ms)
  let told = 0
  const write = () => {
    const part = Math.min(1, (Date.now() - since) / ms)
    const end = Math.floor(part * answer.text.length)
    transcript.say(false, answer.text.slice(told, end))
    told = end
    if (part < 1) setTimeout(write, PIECE_MS)
    else transcript.close()
  }
  write()
}

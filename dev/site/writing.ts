import { desktopApp } from './bridge.ts'
import type { Chat } from './chats.ts'
import type { Transcript } from './turn.ts'

/** A question that names a time, as « Raconte pendant 20 s » does, gets an answer that takes so long. */
const SECONDS = /\b(\d{1,3}) s\b/
const PIECE_MS = 50

/** The answers that are being written, and since when. The person may look at other pages meanwhile. */
const writing = new Map<string, { id: string; since: number }>()

function report(): void {
  desktopApp()?.desktop.setActivity([...writing.values()].map(({ id }) => ({ id, kind: 'answer' })))
}

/** When the writing began. The application learns of it, and of its end. */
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

/** Shows a conversation; its last answer comes piece by piece, unless it is a quick one or was written before. */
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

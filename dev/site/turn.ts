import { diffText } from '../../src/shared/core/lineDiff.ts'
import { docKindOf } from '../../src/shared/documents/kinds.ts'
import type { AgentMessage } from './bridge.ts'
import { bubble, button, h, type Site } from './elements.ts'

type Update = AgentMessage['params']

/** The distance from the end at which the person still counts as reading the newest text. */
const NEAR_END_PX = 40

/** The message that one side is writing. */
interface Speech {
  mine: boolean
  text: HTMLElement
  /** The last line. Each line has its own element, so that a new piece of text changes the layout of only one line. */
  line: HTMLElement
  /** The number of line breaks that no text has followed yet. */
  breaks: number
}

/** The messages and steps of a session, which the agent sends piece by piece. */
export class Transcript {
  readonly element = h('div', { className: 'messages', tabIndex: 0 })
  readonly #site: Site
  readonly #calls = new Map<string, { box: HTMLDetailsElement; shown: HTMLElement; title: string; status: string }>()
  #speech: Speech | undefined
  #plan: HTMLElement | undefined
  /** Opens a document that the agent names. Without this function, the names are plain text. */
  openDocument: ((path: string) => Promise<unknown>) | undefined
  /** True while the person reads the newest text. If they have scrolled up, the page doesn't scroll. */
  #atEnd = true
  #top = 0
  #frame = 0

  constructor(site: Site) {
    this.#site = site
    this.element.addEventListener('scroll', () => {
      const { scrollHeight, scrollTop, clientHeight } = this.element
      const below = scrollHeight - scrollTop - clientHeight
      // More text may have arrived since the last scroll, so only scrolling up leaves the end.
      if (scrollTop < this.#top) this.#atEnd = below < 1
      else if (below < NEAR_END_PX) this.#atEnd = true
      this.#top = scrollTop
    })
    // The elements below change its height, and so does the window.
    new ResizeObserver(() => this.#follow()).observe(this.element)
  }

  /** Empties the transcript for another session. The hint disappears with the first message. */
  clear(hint = ''): void {
    this.element.replaceChildren(...(hint ? [h('p', { className: 'hint opening' }, hint)] : []))
    this.#calls.clear()
    this.#speech = undefined
    this.#plan = undefined
    this.#atEnd = true
  }

  /** Completes the current message, because something else follows it. */
  #endSpeech(): void {
    if (this.#speech) this.#dress(this.#speech.line)
    this.#speech = undefined
  }

  add(element: HTMLElement): void {
    this.#endSpeech()
    this.element.append(element)
    this.#follow()
  }

  /** Scrolls to the end, at most once per frame, because reading the height makes the browser lay out the page. */
  #follow(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = requestAnimationFrame(() => {
      if (this.#atEnd) this.element.scrollTop = this.element.scrollHeight
    })
  }

  /** Scrolls to the newest text, or to the old position, which the browser has reset while the page was away. */
  comeBack(toNewest: boolean): void {
    this.#atEnd ||= toNewest
    this.element.scrollTop = this.#atEnd ? this.element.scrollHeight : this.#top
  }

  say(mine: boolean, text: string): void {
    if (this.#speech?.mine !== mine) {
      if (!text.trim()) return
      const article = bubble(mine, '', mine ? this.#site.t('you') : 'Kivo')
      this.add(article)
      const line = h('span')
      const paragraph = article.lastElementChild as HTMLElement
      paragraph.append(line)
      this.#speech = { mine, text: paragraph, line, breaks: 0 }
      text = text.trimStart()
    }
    const speech = this.#speech
    for (const [at, part] of text.split('\n').entries()) {
      if (at > 0) speech.breaks += 1
      if (!part) continue
      for (; speech.breaks > 0; speech.breaks--) {
        this.#dress(speech.line)
        speech.line.append('\n')
        speech.line = h('span')
        speech.text.append(speech.line)
      }
      speech.line.append(part)
    }
    this.#follow()
  }

  /** Adds whole messages and scrolls to the last one. */
  tell(messages: { mine: boolean; text: string }[]): void {
    for (const { mine, text } of messages) this.say(mine, text)
    this.#endSpeech()
    this.#atEnd = true
    this.#follow()
  }

  note(text: string): void {
    this.add(h('p', { className: 'hint', role: 'status' }, text))
  }

  /** Ends the turn. What the agent sends next starts new elements. */
  close(): void {
    this.#endSpeech()
    this.#plan = undefined
    for (const question of this.element.querySelectorAll('fieldset')) question.remove()
  }

  show(update: Update): void {
    switch (update.sessionUpdate) {
      case 'user_message_chunk':
      case 'agent_message_chunk':
        this.say(update.sessionUpdate.startsWith('user'), update.content.text ?? '')
        break
      case 'plan':
        this.#showPlan(update.entries)
        break
      case 'tool_call':
      case 'tool_call_update':
        this.#showCall(update)
    }
  }

  #showPlan(entries: { content: string; status: string }[]): void {
    const steps = entries.map(({ content, status }) => h('li', { className: status }, content))
    const list = h('ol', { className: 'plan' }, ...steps)
    if (this.#plan) this.#plan.replaceWith(list)
    else this.add(list)
    this.#plan = list
  }

  /** Shows a step. An update has only the fields that have changed. */
  #showCall({ toolCallId, title, status, content }: Update): void {
    let call = this.#calls.get(toolCallId)
    if (!call) {
      const shown = h('div')
      call = { box: h('details', {}, h('summary'), shown), shown, title: '', status: 'pending' }
      this.#calls.set(toolCallId, call)
      this.add(call.box)
    }
    const { box, shown } = call
    call.title ||= title ?? ''
    call.status = status ?? call.status
    box.className = `call ${call.status}`
    const state = this.#site.t(`step.${call.status as 'pending'}`)
    box.firstElementChild?.replaceChildren(call.title, ' ', h('small', {}, state))
    if (content) shown.replaceChildren(...content.map(showContent))
    this.#follow()
  }

  /** Formats a complete line: `**important**` text, and names in backticks. */
  #dress(line: HTMLElement): void {
    const parts = line.textContent.split(/(\*\*[^*]+\*\*|`[^`]+`)/).map((part, at) => {
      // Every second part is a match.
      if (at % 2 === 0) return part
      if (part.startsWith('**')) return h('strong', {}, part.slice(2, -2))
      const name = part.slice(1, -1)
      const open = this.openDocument
      return open && docKindOf(name) ? button(name, () => open(name), 'document') : h('code', {}, name)
    })
    line.replaceChildren(...parts)
  }

  /** Marks the step that waits for the person's answer in the application. */
  awaits(toolCallId: string): void {
    const call = this.#calls.get(toolCallId)
    call?.box.querySelector('small')?.replaceChildren(this.#site.t('answerInApp'))
  }
}

const LINES = { same: 'span', del: 'del', add: 'ins' } as const

function showContent(part: Update): HTMLElement {
  if (part.type !== 'diff') return h('pre', {}, part.content?.text ?? '')
  const lines = diffText(part.oldText, part.newText).hunks.flatMap((hunk) => hunk.lines)
  return h('pre', { className: 'diff' }, ...lines.map(({ type, text }) => h(LINES[type], {}, text)))
}

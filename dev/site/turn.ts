import { diffText } from '../../src/shared/core/lineDiff.ts'
import { docKindOf } from '../../src/shared/documents/kinds.ts'
import type { AgentMessage } from './bridge.ts'
import { bubble, button, h, type Site } from './elements.ts'

type Update = AgentMessage['params']

/** How far above the end the person may be and still see the newest. */
const NEAR_END_PX = 40

/** What one side is saying. */
interface Speech {
  mine: boolean
  text: HTMLElement
  /** Each line is an element of its own: the browser lays out only the last one anew when a piece comes. */
  line: HTMLElement
  /** Line breaks that nothing has followed yet. */
  breaks: number
}

/** What was said and done in a session, as the agent tells it piece by piece. */
export class Transcript {
  readonly element = h('div', { className: 'messages', tabIndex: 0 })
  readonly #site: Site
  readonly #calls = new Map<string, { box: HTMLDetailsElement; shown: HTMLElement; title: string; status: string }>()
  #speech: Speech | undefined
  #plan: HTMLElement | undefined
  /** Shows a document that the agent names; without it names are only names. */
  openDocument: ((path: string) => Promise<unknown>) | undefined
  /** The person reads the newest; whoever looks further up is left there. */
  #atEnd = true
  #top = 0
  #frame = 0

  constructor(site: Site) {
    this.#site = site
    this.element.addEventListener('scroll', () => {
      const { scrollHeight, scrollTop, clientHeight } = this.element
      const below = scrollHeight - scrollTop - clientHeight
      // More may have come since the end was shown, so only a way up leaves it.
      if (scrollTop < this.#top) this.#atEnd = below < 1
      else if (below < NEAR_END_PX) this.#atEnd = true
      this.#top = scrollTop
    })
    // What stands below it grows and shrinks, and so does the window.
    new ResizeObserver(() => this.#follow()).observe(this.element)
  }

  /** Begins a session; the hint goes with the first message. */
  clear(hint = ''): void {
    this.element.replaceChildren(...(hint ? [h('p', { className: 'hint opening' }, hint)] : []))
    this.#calls.clear()
    this.#speech = undefined
    this.#plan = undefined
    this.#atEnd = true
  }

  /** What is being said is over once something else comes. */
  #endSpeech(): void {
    if (this.#speech) this.#dress(this.#speech.line)
    this.#speech = undefined
  }

  add(element: HTMLElement): void {
    this.#endSpeech()
    this.element.append(element)
    this.#follow()
  }

  /** Once a frame: each look at the height lays out the page. */
  #follow(): void {
    cancelAnimationFrame(this.#frame)
    this.#frame = requestAnimationFrame(() => {
      if (this.#atEnd) this.element.scrollTop = this.element.scrollHeight
    })
  }

  /** Shows the newest, or the place where the person was: a page that was away comes back at its beginning. */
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

  /** Shows whole messages, and the last of them. */
  tell(messages: { mine: boolean; text: string }[]): void {
    for (const { mine, text } of messages) this.say(mine, text)
    this.#endSpeech()
    this.#atEnd = true
    this.#follow()
  }

  note(text: string): void {
    this.add(h('p', { className: 'hint', role: 'status' }, text))
  }

  /** The turn is over: what comes next begins anew. */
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

  /** An update names only what has changed. */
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

  /** Shows `**important**` and names between backticks in a line that is complete. */
  #dress(line: HTMLElement): void {
    const parts = line.textContent.split(/(\*\*[^*]+\*\*|`[^`]+`)/).map((part, at) => {
      // Every second part is one of those.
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

import { diffText } from '../../src/shared/core/lineDiff.ts'
import type { AgentMessage } from './bridge.ts'
import { bubble, h, type Site } from './pages.ts'

type Update = AgentMessage['params']

/** How far above the end the person may be and still see the newest. */
const NEAR_END_PX = 40

/** What was said and done in a session, as the agent tells it piece by piece. */
export class Transcript {
  readonly element = h('div', { className: 'messages' })
  readonly #site: Site
  readonly #calls = new Map<string, { box: HTMLDetailsElement; shown: HTMLElement; title: string }>()
  #said: { mine: boolean; text: HTMLElement } | undefined
  #plan: HTMLElement | undefined
  /** The person reads the newest; whoever looks further up is left there. */
  #atEnd = true

  constructor(site: Site) {
    this.#site = site
    this.element.addEventListener('scroll', () => {
      const { scrollHeight, scrollTop, clientHeight } = this.element
      this.#atEnd = scrollHeight - scrollTop - clientHeight < NEAR_END_PX
    })
  }

  /** Begins a session; the hint goes with the first message. */
  clear(hint = ''): void {
    this.element.replaceChildren(...(hint ? [h('p', { className: 'hint opening' }, hint)] : []))
    this.#calls.clear()
    this.#said = undefined
    this.#plan = undefined
    this.#atEnd = true
  }

  /** What is being said is over once something else comes. */
  #endSpeech(): void {
    const text = this.#said?.text
    text?.replaceChildren(...dressed(text.textContent.trim()))
    this.#said = undefined
  }

  add(element: HTMLElement): void {
    this.#endSpeech()
    this.element.append(element)
    this.#follow()
  }

  #follow(): void {
    if (this.#atEnd) this.element.scrollTop = this.element.scrollHeight
  }

  /** A page that was away comes back at its beginning. */
  showNewest(): void {
    this.#atEnd = true
    this.#follow()
  }

  say(mine: boolean, text: string): void {
    if (this.#said?.mine !== mine) {
      if (mine) this.#atEnd = true
      const article = bubble(mine, '', mine ? this.#site.t('you') : 'Kivo')
      this.add(article)
      this.#said = { mine, text: article.lastElementChild as HTMLElement }
    }
    this.#said.text.append(text)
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

  #showCall({ toolCallId, title, status, content }: Update): void {
    let call = this.#calls.get(toolCallId)
    if (!call) {
      const shown = h('div')
      call = { box: h('details', {}, h('summary'), shown), shown, title }
      this.#calls.set(toolCallId, call)
      this.add(call.box)
    }
    const { box, shown } = call
    box.className = `call ${status}`
    box.firstElementChild?.replaceChildren(call.title, h('small', {}, this.#site.t(`step.${status as 'pending'}`)))
    if (content) shown.replaceChildren(...content.map(showContent))
  }

  /** Marks the step that waits for the person's answer in the application. */
  awaits(toolCallId: string): void {
    const call = this.#calls.get(toolCallId)
    call?.box.querySelector('small')?.replaceChildren(this.#site.t('answerInApp'))
  }
}

/** `**important**` and names between backticks. */
function dressed(text: string): (Node | string)[] {
  return text.split(/(\*\*[^*]+\*\*|`[^`]+`)/).map((part) => {
    if (part.startsWith('**')) return h('strong', {}, part.slice(2, -2))
    return part.startsWith('`') ? h('code', {}, part.slice(1, -1)) : part
  })
}

const LINES = { same: 'span', del: 'del', add: 'ins' } as const

function showContent(part: Update): HTMLElement {
  if (part.type !== 'diff') return h('pre', {}, part.content?.text ?? '')
  const lines = diffText(part.oldText, part.newText).hunks.flatMap((hunk) => hunk.lines)
  return h('pre', { className: 'diff' }, ...lines.map(({ type, text }) => h(LINES[type], {}, text)))
}

/*
 * Shows the linked computers and their tasks by asking the site's server about once a second, and
 * redraws both lists from each good answer. The controls for linking appear only in the
 * application: one button starts the pairing, and the field beside it sends the code to the
 * server. Offering a task needs no application. No action redraws the lists, so its effect appears
 * with a later answer.
 */
import { desktopApp } from './bridge.ts'
import { button, h, type Site, sayBeside } from './elements.ts'
import type { Task } from './taskServer.ts'
import { isText } from './texts.ts'

const LOOK_MS = 1000

interface State {
  computers: { id: string; name: string; status: string; online: boolean }[]
  tasks: Task[]
}

async function post(path: string, body: object = {}): Promise<boolean> {
  return (await fetch(`/api/bot/${path}`, { method: 'POST', body: JSON.stringify(body) })).ok
}

/** Translates a code of the service into the person's language. */
function inWords(site: Site, kind: 'computer' | 'task' | 'failure', code: string): string {
  const key = `${kind}.${code}`
  return isText(key) ? site.t(key) : code
}

function lineOf(site: Site, { title, state, text, files = [] }: Task): string {
  // The state holds a code and sometimes a failure after a space: "a b" gives the code "a" and the
  // failure "b", which then takes the place of the task's text.
  const [code = '', failure] = state.split(' ')
  const more = failure ? inWords(site, 'failure', failure) : text
  const named = files.length > 0 ? ` (${files.join(', ')})` : ''
  return `${title} · ${inWords(site, 'task', code)}${more ? `${site.t('colon')} ${more}` : ''}${named}`
}

/** Makes the bot's page, on which the person links this computer and gives it tasks. */
export function kivoBotPage(site: Site): HTMLElement {
  const bot = desktopApp()?.desktop.kivoBot
  const computers = h('ul', { className: 'plain' })
  const tasks = h('ul', { className: 'plain' })
  const page = h('main', { className: 'settings' }, h('h1', {}, 'Kivo Bot'), computers)
  if (bot) {
    void bot.setState({ status: 'active', unread: 0, nextAt: null, pc: true })
    const code = h('input', { ariaLabel: site.t('linkCode'), placeholder: site.t('linkCode'), maxLength: 6 })
    const confirm = button(site.t('confirmCode'), async () => {
      // `post` returns false for a refusal, and the error makes `button` show the message beside
      // itself.
      if (!(await post('confirm', { code: code.value }))) throw new Error(site.t('wrongCode'))
      code.value = ''
      // Removes the request to type the code, which the other button left beside itself.
      sayBeside(link)
    })
    const link = button(site.t('linkComputer'), async () => {
      const { started, error } = await bot.pcPair()
      if (!started) throw new Error(error ?? '')
      sayBeside(link, site.t('typeCode'))
    })
    page.append(link, h('div', { className: 'row' }, code, confirm))
  }
  const title = h('input', { ariaLabel: site.t('taskTitle'), placeholder: site.t('taskTitle') })
  const prompt = h('textarea', { ariaLabel: site.t('taskPrompt'), placeholder: site.t('taskPrompt'), rows: 2 })
  const offer = button(site.t('offerTask'), async () => {
    await post('tasks', { title: title.value, prompt: prompt.value })
  })
  page.append(h('h2', {}, site.t('tasks')), title, prompt, offer, tasks)

  // The next request is planned only after the answer to the last one, so they don't overlap. An
  // answer with an error status keeps the old lists, and the requests end once the page is gone.
  const look = async () => {
    const answer = await fetch('/api/bot/state')
    if (answer.ok) show((await answer.json()) as State)
    if (page.isConnected) setTimeout(look, LOOK_MS)
  }
  const show = (state: State) => {
    const lines = state.computers.map(({ name, status, online }) =>
      h('li', {}, `${name} · ${inWords(site, 'computer', status)}${online ? '' : ` · ${site.t('offline')}`}`),
    )
    computers.replaceChildren(...lines)
    tasks.replaceChildren(...state.tasks.map((task) => h('li', {}, lineOf(site, task))))
  }
  // Waits for a timer so that the caller can first put the page into the document.
  setTimeout(look)
  return page
}

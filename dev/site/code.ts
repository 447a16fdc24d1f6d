import { AgentLink } from './agentLink.ts'
import { type AgentMessage, type Agents, desktopApp, type Folder } from './bridge.ts'
import { bubble, composer, h, type Site } from './pages.ts'
import { Transcript } from './turn.ts'

/** Conversations go on while the person looks at other pages of the site. */
const open = new Map<string, HTMLElement>()

export function codePage(site: Site): HTMLElement {
  const agents = desktopApp()?.code
  if (!agents) return browserPage(site)
  const query = new URLSearchParams(location.search)
  const folderId = query.get('local')
  if (!folderId) return foldersPage(site, agents)
  const page = open.get(folderId) ?? conversation(site, agents, folderId, query.get('s'))
  open.set(folderId, page)
  return page
}

function browserPage(site: Site): HTMLElement {
  return h(
    'main',
    { className: 'chat' },
    h(
      'div',
      { className: 'messages' },
      h('h1', {}, site.t('codeTitle')),
      h('p', { className: 'hint' }, site.t('codeNeedsApp')),
      bubble(true, site.t('codeExample'), site.t('you')),
      bubble(false, site.t('codeAnswer'), 'Kivo'),
    ),
  )
}

const pathOf = (folderId: string) => `/code?local=${folderId}`

/** A button that says why it could not do it. */
function button(name: string, act: () => Promise<unknown>, className = ''): HTMLButtonElement {
  const element = h('button', { type: 'button', className }, name)
  element.addEventListener('click', () => {
    act().catch((error: Error) => element.after(h('span', { className: 'hint', role: 'alert' }, error.message)))
  })
  return element
}

function foldersPage(site: Site, agents: Agents): HTMLElement {
  const list = h('ul', { className: 'folders', ariaLabel: site.t('recentFolders') })
  const openFolder = (folder: Folder | null) => folder && site.go(pathOf(folder.folderId))
  const row = ({ folderId, label, missing }: Folder) => {
    const name = missing
      ? h('span', {}, `${label} · ${site.t('folderGone')}`)
      : h('a', { href: pathOf(folderId) }, label)
    const find = button(site.t('findFolder'), () => agents.relocateFolder(folderId).then(openFolder))
    const copy = button(site.t('copyPath'), async () => {
      await agents.copyFolderPath(folderId)
      copy.after(h('span', { className: 'hint', role: 'status' }, site.t('copied')))
    })
    const forget = button(site.t('forgetFolder'), () => agents.forgetFolder(folderId))
    for (const each of [find, copy, forget]) each.ariaLabel = `${each.textContent} : ${label}`
    return h('li', {}, name, missing ? find : copy, forget)
  }
  const fill = async () => list.replaceChildren(...(await agents.recentFolders()).map(row))
  agents.onFoldersChanged(() => {
    if (list.isConnected) fill()
  })
  const hint = h('p', { className: 'hint' }, site.t('codeBody'))
  const page = h(
    'main',
    { className: 'settings' },
    h('h1', {}, site.t('codeTitle')),
    hint,
    button(site.t('openFolder'), () => agents.pickFolder().then(openFolder), 'primary'),
    list,
  )
  fill().catch((error: Error) => hint.replaceChildren(error.message))
  agents.status().then(({ installed, signedIn }) => {
    if (!installed) hint.replaceChildren(site.t('noAgent'))
    else if (!signedIn) hint.after(button(site.t('linkAgent'), () => agents.signIn().then(() => site.go('/code'))))
  })
  return page
}

/** One folder with its agent, from the first start to the end of the connection. */
function conversation(site: Site, agents: Agents, folderId: string, wanted: string | null): HTMLElement {
  const transcript = new Transcript(site)
  const name = h('h1')
  const tools = h('div', { className: 'tools' })
  const foot = h('div', { className: 'foot' })
  const page = h('main', { className: 'chat code' }, h('header', {}, name, tools), transcript.element, foot)
  const again = button(site.t('reopen'), async () => {
    open.delete(folderId)
    site.go(pathOf(folderId))
  })
  const end = (text: string) => {
    transcript.note(text)
    tools.replaceChildren()
    foot.replaceChildren(again)
  }

  agents.recentFolders().then((folders) => {
    name.replaceChildren(folders.find((folder) => folder.folderId === folderId)?.label ?? site.t('code'))
  })
  agents.start(folderId, { allowUntrusted: true }).then(
    ({ connId, trusted }) => {
      const begin = () => {
        foot.replaceChildren()
        talk(site, agents, { connId, transcript, tools, foot }, wanted).catch((error: Error) => end(error.message))
      }
      agents.onExit((ended, { reason, message }) => {
        if (ended === connId) end(message ?? `${site.t('agentEnded')} (${reason})`)
      })
      agents.onTrust((changed, news) => {
        if (changed === connId && news.trusted) begin()
      })
      if (trusted !== false) begin()
      else
        foot.append(
          site.t('notTrusted'),
          button(site.t('trustFolder'), () => agents.requestTrust(connId), 'primary'),
        )
    },
    (error: Error) => end(error.message),
  )
  return page
}

interface Room {
  connId: string
  transcript: Transcript
  tools: HTMLElement
  foot: HTMLElement
}

async function talk(site: Site, agents: Agents, room: Room, wanted: string | null): Promise<void> {
  const { connId, transcript, tools, foot } = room
  let sessionId = ''
  /** Permission requests that the person answers in the application. */
  const awaited = new Map<AgentMessage['id'], string>()

  const link = new AgentLink(agents, connId, ({ id, method, params }) => {
    if (method === 'session/update' && params.sessionId === sessionId) transcript.show(params.update)
    if (method === 'session/request_permission') {
      awaited.set(id, params.toolCall.toolCallId)
      transcript.awaits(params.toolCall.toolCallId)
    }
    if (method === 'elicitation/create') foot.before(question(site, params, (answer) => link.answer(id, answer)))
  })
  agents.onApproval((from, { type, requestId }) => {
    if (from !== connId) return
    if (type === 'record-connector') agents.connectorRecorded(connId, requestId, true)
    else awaited.delete(requestId)
  })

  const modes = h('select', { ariaLabel: site.t('mode') })
  const showModes = (options: AgentMessage['result']) => {
    const mode = options?.find((option: { id: string }) => option.id === 'permission_mode')
    if (!mode) return
    modes.replaceChildren(
      ...mode.options.map(({ value, name }: Record<'value' | 'name', string>) => h('option', { value }, name)),
    )
    modes.value = mode.currentValue
    modes.dataset.now = mode.currentValue
  }
  modes.addEventListener('change', () => {
    link.ask('session/set_config_option', { sessionId, configId: 'permission_mode', value: modes.value }).then(
      ({ configOptions }) => showModes(configOptions),
      (error: Error) => {
        modes.value = modes.dataset.now ?? ''
        transcript.note(error.message)
      },
    )
  })

  const sessions = h('select', { ariaLabel: site.t('sessions') })
  const listSessions = async () => {
    const listed = await link.ask('session/list', {})
    const known = listed.sessions.map((session: { sessionId: string; title?: string }) =>
      h('option', { value: session.sessionId }, session.title ?? site.t('newSession')),
    )
    sessions.replaceChildren(h('option', { value: '' }, site.t('newSession')), ...known)
    sessions.value = sessionId
  }
  const enter = async (id: string) => {
    transcript.clear()
    sessionId = id
    const opened = await (id ? link.ask('session/load', { sessionId: id }) : link.ask('session/new', {}))
    sessionId = id || opened.sessionId
    transcript.close()
    showModes(opened.configOptions)
    await listSessions()
  }
  sessions.addEventListener('change', () =>
    enter(sessions.value).catch((error: Error) => transcript.note(error.message)),
  )

  const write = () => foot.replaceChildren(composer(site, send))
  const send = async (text: string) => {
    transcript.say(true, text)
    foot.replaceChildren(button(site.t('stop'), async () => link.tell('session/cancel', { sessionId })))
    const turn = link.ask('session/prompt', { sessionId, prompt: [{ type: 'text', text }] })
    const { stopReason } = await turn.catch((error: Error) => ({ stopReason: error.message }))
    transcript.close()
    if (stopReason !== 'end_turn') transcript.note(stopReason === 'cancelled' ? site.t('stopped') : stopReason)
    write()
    await listSessions()
  }

  await link.ask('initialize', { protocolVersion: 1, clientCapabilities: { elicitation: { form: {} } } })
  await enter(wanted ?? '')
  tools.replaceChildren(
    sessions,
    modes,
    button(site.t('closeFolder'), () => agents.stop(connId)),
  )
  write()
}

/** A question of the agent with a choice of answers. */
function question(site: Site, params: AgentMessage['params'], answer: (result: object) => void): HTMLElement {
  const [[key, field]] = Object.entries(params.requestedSchema.properties) as [[string, { enum: string[] }]]
  const settle = (result: object) => async () => {
    answer(result)
    box.remove()
  }
  const choices = field.enum.map((value) => button(value, settle({ action: 'accept', content: { [key]: value } })))
  const box = h(
    'fieldset',
    {},
    h('legend', {}, params.message),
    ...choices,
    button(site.t('skip'), settle({ action: 'decline' })),
  )
  return box
}

import { AgentLink } from './agentLink.ts'
import { type AgentMessage, type Agents, desktopApp } from './bridge.ts'
import { foldersPage, pathOf } from './folders.ts'
import { bubble, button, composer, h, type Site } from './pages.ts'
import type { Text } from './texts.ts'
import { Transcript } from './turn.ts'

/** A folder with its agent. It goes on while the person looks at other pages of the site. */
interface Conversation {
  readonly page: HTMLElement
  readonly transcript: Transcript
  /** Goes on in another session, unless the agent works in this one. */
  enter?(session: string): void
}

const open = new Map<string, Conversation>()

export function codePage(site: Site): HTMLElement {
  const agents = desktopApp()?.code
  if (!agents) return browserPage(site)
  const query = new URLSearchParams(location.search)
  const folderId = query.get('local')
  if (!folderId) return foldersPage(site, agents)
  const session = query.get('s')
  const known = open.get(folderId)
  const shown = known ?? converse(site, agents, folderId, session)
  open.set(folderId, shown)
  if (session) known?.enter?.(session)
  // Once it is on the page.
  queueMicrotask(() => shown.transcript.showNewest())
  return shown.page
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

/** What the page says where the application has no words of its own for the end. */
const ENDS: Readonly<Record<string, Text>> = { stopped: 'folderClosed', signed_out: 'agentSignedOut' }

/** From the first start in a folder to the end of the connection. */
function converse(site: Site, agents: Agents, folderId: string, session: string | null): Conversation {
  const transcript = new Transcript(site)
  const name = h('h1')
  const tools = h('div', { className: 'tools' })
  const foot = h('div', { className: 'foot' })
  const page = h('main', { className: 'chat code' }, h('header', {}, name, tools), transcript.element, foot)
  const conversation: Conversation = { page, transcript }
  const listeners: (() => void)[] = []
  const openAgain = async () => site.go(pathOf(folderId))
  const end = (text: string, next = button(site.t('reopen'), openAgain)) => {
    open.delete(folderId)
    for (const off of listeners) off()
    transcript.close()
    transcript.note(text)
    tools.replaceChildren()
    foot.replaceChildren(next)
  }

  agents.recentFolders().then((folders) => {
    name.replaceChildren(folders.find((folder) => folder.folderId === folderId)?.label ?? site.t('code'))
  })
  agents.start(folderId, { allowUntrusted: true }).then(
    ({ connId, trusted }) => {
      const begin = () => {
        foot.replaceChildren()
        const room = { connId, conversation, tools, foot, listeners }
        talk(site, agents, room, session).catch((error: Error) => end(error.message))
      }
      listeners.push(
        agents.onExit((ended, { reason, message }) => {
          if (ended !== connId) return
          const link = () => agents.signIn().then(openAgain)
          const next = reason === 'signed_out' ? button(site.t('linkAgent'), link, 'primary') : undefined
          end(message ?? site.t(ENDS[reason] ?? 'agentEnded'), next)
        }),
        agents.onTrust((changed, news) => {
          if (changed === connId && news.trusted) begin()
        }),
      )
      if (trusted !== false) begin()
      else
        foot.append(
          site.t('notTrusted'),
          button(site.t('trustFolder'), () => agents.requestTrust(connId), 'primary'),
        )
    },
    (error: Error) => end(error.message),
  )
  return conversation
}

interface Room {
  connId: string
  conversation: Conversation
  tools: HTMLElement
  foot: HTMLElement
  /** What must be told at the end that it need not listen any more. */
  listeners: (() => void)[]
}

async function talk(site: Site, agents: Agents, room: Room, wanted: string | null): Promise<void> {
  const { connId, conversation, tools, foot, listeners } = room
  const { transcript } = conversation
  let sessionId = ''

  const link = new AgentLink(agents, connId, ({ id, method, params }) => {
    if (method === 'session/update' && params.sessionId === sessionId) transcript.show(params.update)
    if (method === 'session/request_permission') transcript.awaits(params.toolCall.toolCallId)
    if (method === 'elicitation/create') transcript.add(question(site, params, (answer) => link.answer(id, answer)))
  })
  listeners.push(
    link.close,
    agents.onApproval((from, { type, requestId }) => {
      if (from === connId && type === 'record-connector') agents.connectorRecorded(connId, requestId, true)
    }),
  )

  const modes = h('select', { ariaLabel: site.t('mode') })
  const showModes = (options: AgentMessage['result']) => {
    const mode = options?.find((option: { id: string }) => option.id === 'permission_mode')
    if (!mode) return
    modes.replaceChildren(
      ...mode.options.map(({ value }: { value: 'ask' }) => h('option', { value }, site.t(`mode.${value}`))),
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
    transcript.clear(site.t('codeStart'))
    sessionId = id
    const opened = await (id ? link.ask('session/load', { sessionId: id }) : link.ask('session/new', {}))
    sessionId = id || opened.sessionId
    transcript.close()
    showModes(opened.configOptions)
    await listSessions()
  }
  const change = (id: string) => enter(id).catch((error: Error) => transcript.note(error.message))
  sessions.addEventListener('change', () => change(sessions.value))
  conversation.enter = (id) => {
    if (id !== sessionId && !sessions.disabled) change(id)
  }

  const write = () => foot.replaceChildren(composer(site, send))
  const send = async (text: string) => {
    transcript.say(true, text)
    foot.replaceChildren(button(site.t('stop'), async () => link.tell('session/cancel', { sessionId })))
    sessions.disabled = true
    const turn = link.ask('session/prompt', { sessionId, prompt: [{ type: 'text', text }] })
    const { stopReason } = await turn.catch((error: Error) => ({ stopReason: error.message }))
    sessions.disabled = false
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

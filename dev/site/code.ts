import type { CodeApi } from '../../src/shared/site/kivoAI.ts'
import { AgentLink, sendHeld } from './agentLink.ts'
import { type AgentMessage, desktopApp } from './bridge.ts'
import { Composer } from './composer.ts'
import { bubble, button, h, type Site } from './elements.ts'
import { foldersPage, pathOf } from './folders.ts'
import { Panels } from './panels.ts'
import { piloting } from './piloting.ts'
import { Previews } from './previews.ts'
import { Rights } from './rights.ts'
import { SessionList } from './sessionList.ts'
import type { Text } from './texts.ts'
import { Transcript } from './turn.ts'

/** After this time, the page reports that the agent doesn't answer. */
const SILENT_MS = 10_000

/** A folder with its agent. The agent continues while the person looks at other pages of the site. */
interface Conversation {
  readonly page: HTMLElement
  readonly transcript: Transcript
  /** Opens another session, unless the agent is working in the current one. */
  enter?(session: string): void
}

const open = new Map<string, Conversation>()

/** Returns true while agents or terminals run in this page. A reload would end them. */
export const isAtWork = () => open.size > 0

export function codePage(site: Site): HTMLElement {
  const agents = desktopApp()?.code
  if (!agents) return browserPage(site)
  sendHeld()
  const query = new URLSearchParams(location.search)
  const folderId = query.get('local')
  if (!folderId) return foldersPage(site, agents, (id) => open.has(id))
  const session = query.get('s')
  const known = open.get(folderId)
  const shown = known ?? converse(site, agents, folderId, session)
  open.set(folderId, shown)
  if (session) known?.enter?.(session)
  // The element must be on the page before it can scroll.
  queueMicrotask(() => shown.transcript.comeBack(Boolean(session)))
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

/** The texts for the ends that the application reports without a message. */
const ENDS: Readonly<Record<string, Text>> = { stopped: 'folderClosed', signed_out: 'agentSignedOut' }

/** Starts the agent in a folder, and shows the conversation until the connection ends. */
function converse(site: Site, agents: CodeApi, folderId: string, session: string | null): Conversation {
  const transcript = new Transcript(site)
  const name = h('h1')
  const tools = h('div', { className: 'tools' })
  const foot = h('div', { className: 'foot' }, hint(site.t('agentStarts')))
  const head = h('header', {}, name, tools)
  const page = h('div', { className: 'chat code' }, head, transcript.element, foot)
  const bench = h('main', { className: 'bench' }, page)
  const conversation: Conversation = { page: bench, transcript }
  const listeners: (() => void)[] = []
  const openAgain = async () => site.go(pathOf(folderId))
  const end = (text: string, next = button(site.t('reopen'), openAgain)) => {
    open.delete(folderId)
    for (const off of listeners.splice(0)) off()
    transcript.close()
    transcript.note(text)
    head.replaceChildren(name)
    foot.replaceChildren(next)
  }

  agents.recentFolders().then((folders) => {
    name.textContent = folders.find((folder) => folder.folderId === folderId)?.label ?? site.t('code')
    name.title = name.textContent
  })
  agents.start(folderId, { allowUntrusted: true }).then(
    ({ connId, trusted }) => {
      let message: Composer | undefined
      const close = async () => {
        const mayRun = message?.isBusy || Panels.hadTerminals
        if (!mayRun || confirm(site.t('closeFolderStops'))) await agents.stop(connId)
      }
      head.append(...folderMenu(site, agents, folderId), button(site.t('closeFolder'), close))
      transcript.openDocument = (path) => agents.openDocument(connId, path)
      const panels = new Panels(site, agents, connId, page, {
        add: (text) => message?.add(text),
        focusMessage: () => message?.focus(),
        note: (text) => transcript.note(text),
        hidePreviews: () => previews.hide(),
        openFolder: (id) => site.go(pathOf(id)),
      })
      const previews: Previews = new Previews(site, agents, connId, folderId, { add: (text) => message?.add(text) })
      panels.element.append(previews.element)
      bench.replaceChildren(panels.element)
      name.after(panels.keys)
      panels.keys.append(previews.key)
      listeners.push(
        () => panels.end(),
        () => previews.end(),
      )
      const begin = () => {
        foot.replaceChildren(hint(site.t('agentStarts')))
        const silent = setTimeout(() => foot.replaceChildren(hint(site.t('agentSilent'))), SILENT_MS)
        listeners.push(() => clearTimeout(silent))
        const room = { connId, folderId, conversation, tools, listeners }
        talk(site, agents, room, session).then(
          (composer) => {
            clearTimeout(silent)
            message = composer
            foot.replaceChildren(composer.element)
            // The person may already be using another element, which then keeps the focus.
            if (document.activeElement?.matches('body, main')) composer.focus()
          },
          (error: Error) => {
            end(error.message)
            agents.stop(connId)
          },
        )
      }
      listeners.push(
        // The person chose this for a selected text, in the context menu of the page.
        agents.onAddToMessage((text) => bench.isConnected && message?.add(text)),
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
      else {
        const trust = button(site.t('trustFolder'), () => agents.requestTrust(connId), 'primary')
        foot.replaceChildren(hint(site.t('notTrusted')), trust)
      }
    },
    (error: Error) => end(error.message),
  )
  return conversation
}

/** Makes the menu that opens the folder in other programs. The agent's settings for the folder are added later. */
function folderMenu(site: Site, agents: CodeApi, folderId: string): HTMLElement[] {
  const menu = h(
    'div',
    { className: 'more', popover: 'auto' },
    button(site.t('openIn.files'), () => agents.revealFolder(folderId)),
    button(site.t('openIn.editor'), () => agents.openInEditor(folderId)),
    button(site.t('openIn.terminal'), () => agents.openTerminal(folderId)),
    button(site.t('openTrash'), () => agents.revealTrash()),
  )
  const key = h('button', { type: 'button', popoverTargetElement: menu }, site.t('folder'))
  return [key, menu]
}

function hint(text: string): HTMLElement {
  return h('p', { className: 'hint', role: 'status' }, text)
}

interface Room {
  connId: string
  folderId: string
  conversation: Conversation
  tools: HTMLElement
  /** The functions that remove listeners when the connection ends. */
  listeners: (() => void)[]
}

/** Prepares the agent for the first message, and returns the composer. */
async function talk(site: Site, agents: CodeApi, room: Room, wanted: string | null): Promise<Composer> {
  const { connId, folderId, conversation, tools, listeners } = room
  const { transcript } = conversation
  let sessionId = ''

  const link = new AgentLink(agents, connId, ({ id, method, params }) => {
    if (method === 'session/update' && params.sessionId === sessionId) transcript.show(params.update)
    if (method === 'session/request_permission') transcript.awaits(params.toolCall.toolCallId)
    if (method === 'elicitation/create') {
      const answer = (result: object) => {
        link.answer(id, result)
        composer.focus()
      }
      transcript.add(question(site, params, answer))
    }
  })
  listeners.push(
    link.close,
    agents.onApproval((from, { type, requestId }) => {
      if (from === connId && type === 'record-connector') agents.connectorRecorded(connId, requestId, true)
    }),
  )

  const rights = new Rights(site, link, (text) => transcript.note(text))
  const remote = piloting(site, agents, connId, () => sessionId)
  listeners.push(remote.off, () => remote.line.remove())

  const sessions = new SessionList(site, link)
  const enter = async (id: string) => {
    transcript.clear(site.t('codeStart'))
    sessionId = id
    const opened = await (id ? link.ask('session/load', { sessionId: id }) : link.ask('session/new', {}))
    sessionId = id || opened.sessionId
    transcript.close()
    rights.enter(sessionId, opened.configOptions)
    sessions.enter(sessionId)
  }
  /** Blocks the sessions and the composer during `work`. A message that the person sends in that time waits. */
  const hold = async (work: Promise<unknown>, stop?: HTMLElement) => {
    const list = sessions.element
    const hadKeyboard = list === document.activeElement
    list.disabled = true
    composer.hold(stop)
    await work.catch((error: Error) => transcript.note(error.message))
    list.disabled = false
    if (hadKeyboard) list.focus()
    composer.release()
  }
  sessions.element.addEventListener('change', () => {
    // The address may name the session that the person leaves.
    history.replaceState(null, '', pathOf(folderId))
    hold(enter(sessions.element.value))
  })
  conversation.enter = (id) => {
    if (id !== sessionId && !sessions.element.disabled) hold(enter(id))
  }

  const finish = async (turn: Promise<AgentMessage['result']>) => {
    const { stopReason } = await turn.finally(() => transcript.close())
    if (stopReason !== 'end_turn') transcript.note(stopReason === 'cancelled' ? site.t('stopped') : stopReason)
    void sessions.refresh()
  }
  const composer = new Composer(site, folderId, (text, hasWaited) => {
    let turn: Promise<AgentMessage['result']>
    try {
      turn = link.ask('session/prompt', { sessionId, prompt: [{ type: 'text', text }] })
    } catch {
      // The application refuses a message of this length.
      return false
    }
    sessions.hear(text)
    transcript.say(true, text)
    if (!hasWaited) transcript.comeBack(true)
    const stop = button(site.t('stop'), async () => link.tell('session/cancel', { sessionId }))
    hold(finish(turn), stop)
    return true
  })

  await link.ask('initialize', { protocolVersion: 1, clientCapabilities: { elicitation: { form: {} } } })
  // The session of an old address may not exist any more.
  await enter(wanted ?? '').catch((error) => (wanted ? enter('') : Promise.reject(error)))
  tools.replaceChildren(sessions.element, rights.modes)
  tools.parentElement?.querySelector('.more')?.append(rights.folder, remote.share)
  tools.parentElement?.after(remote.line)
  return composer
}

/** Shows a question of the agent with its choices. */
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

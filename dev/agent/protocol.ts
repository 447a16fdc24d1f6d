/*
 * Serves the agent protocol over standard input and output, with sessions and folder settings kept
 * in the store. `serve` registers a handler for each method and then waits for the connection to
 * close. A prompt goes to `answer`, which runs either a trial or ordinary work in a `Turn` and
 * saves the conversation when it ends. Running turns are kept by session id, so that a
 * cancellation can find and abort them. Requests that loosen a protection or concern remote
 * control pass `requireConfirmation` before they change anything.
 */
import { randomBytes } from 'node:crypto'
import { Readable, Writable } from 'node:stream'
import {
  type AgentContext,
  type AnyMessage,
  agent,
  ndJsonStream,
  RequestError,
  type SessionConfigOption,
} from '@agentclientprotocol/sdk'
import { isRecord, type JsonRecord } from '../../src/shared/core/json.ts'
import { Remote } from './remote.ts'
import { LEVELS, type Level, MODES, type Mode, type Session, store } from './store.ts'
import { trial } from './trials.ts'
import { Turn } from './turn.ts'
import { words } from './words.ts'
import { restoreFiles, work } from './work.ts'

export interface ServeOptions {
  version: string
  /** True when the person can choose the unrestricted mode. */
  unrestricted: boolean
  pauseMs: number
  /**
   * When false, the `list` capability is not announced and `session/list` fails as an unknown
   * method.
   */
  listsSessions: boolean
}

/**
 * The number of sessions in one answer of `session/list`.
 */
const PAGE = 20
const MODE_NAMES = {
  ask: 'Demander',
  edits: 'Accepter les modifications',
  auto: 'Autonome',
  unrestricted: 'Sans limite',
}
/** How strongly each level protects. The first two only report. */
const STRENGTH: Record<Level, number> = { off: 0, detect: 0, secrets: 1, redact: 2, strict: 3 }
/**
 * Applies to a folder whose stored level is null.
 */
const DEFAULT_LEVEL: Level = 'secrets'

/**
 * The key with which the application marks a request that the person has confirmed. It is removed from the environment,
 * because the commands of a turn must not inherit it.
 */
const confirmKey = process.env.KIVO_APP_CONFIRM_KEY
delete process.env.KIVO_APP_CONFIRM_KEY

/**
 * Gives an empty record when `_meta` or its `kivo` part is missing or malformed, so callers can
 * read fields without checks.
 */
function kivoMeta(params: JsonRecord): JsonRecord {
  const meta = isRecord(params._meta) ? params._meta.kivo : undefined
  return isRecord(meta) ? meta : {}
}

/**
 * Throws error -32001 unless the request carries the key. An agent started without a key asks for
 * none. Handlers must call this before they save or start anything.
 */
function requireConfirmation(params: JsonRecord): void {
  if (confirmKey === undefined || kivoMeta(params).appConfirm === confirmKey) return
  throw new RequestError(-32001, 'Cette demande doit être confirmée dans Kivo Desktop.')
}

/**
 * Parses the parameters of methods whose shape is not checked further. Missing fields are simply
 * undefined, so each handler converts or compares what it reads.
 */
function record(params: unknown): JsonRecord {
  return isRecord(params) ? params : {}
}

/** Speaks the agent protocol on the standard streams until the input closes. */
export async function serve({ version, unrestricted, pauseMs, listsSessions }: ServeOptions): Promise<void> {
  // The running turn of each session. `answer` adds and removes the entries.
  const turns = new Map<string, AbortController>()
  // What was granted in each session. The same set goes to every turn of the session, so grants
  // last until the process ends, and are not stored.
  const allowed = new Map<string, Set<string>>()
  const remote = new Remote()

  // The unrestricted mode is offered only if the launch allowed it. The whole list is rebuilt for
  // each answer, with the current mode selected.
  const configOptions = (mode: Mode): SessionConfigOption[] => [
    {
      id: 'permission_mode',
      name: 'Autorisations',
      category: 'mode',
      type: 'select',
      currentValue: mode,
      options: MODES.filter((value) => unrestricted || value !== 'unrestricted').map((value) => ({
        value,
        name: MODE_NAMES[value],
      })),
      _meta: { kivo: { autonomous: 'allowed' } },
    },
  ]

  // Turns an unknown or malformed id into a protocol error, so handlers can rely on a session. A
  // missing id becomes the text `undefined`, which is looked up like any other.
  const find = (id: unknown): Session => {
    const session = store.session(String(id))
    if (!session) throw RequestError.sessionNotFound(String(id))
    return session
  }

  // A fork takes over title and messages from `from`, but gets its own id, and its mode comes from
  // the folder. A kept `unrestricted` becomes `auto` if this launch doesn't allow it, and a folder
  // without a kept mode gives `ask`.
  const create = (cwd: string, from?: Session): Session => {
    const { keptMode } = store.folder(cwd)
    const session: Session = {
      sessionId: `s_${randomBytes(9).toString('hex')}`,
      cwd,
      title: from?.title ?? null,
      updatedAt: new Date().toISOString(),
      archived: false,
      mode: keptMode === 'unrestricted' && !unrestricted ? 'auto' : (keptMode ?? 'ask'),
      messages: from?.messages ?? [],
    }
    store.saveSession(session)
    return session
  }

  // Sends the stored messages one after the other, so that they arrive in their order. A message
  // from `user` becomes a `user_message_chunk`.
  const replay = async (client: AgentContext, { sessionId, messages }: Session) => {
    for (const { from, text } of messages) {
      const update = { sessionUpdate: `${from}_message_chunk`, content: { type: 'text', text } }
      await client.notify<unknown>('session/update', { sessionId, update })
    }
  }

  // Runs one turn from the prompt to the saved session. It returns `end_turn` or `cancelled`, and
  // passes on other errors after saving.
  const answer = async (client: AgentContext, session: Session, text: string, requestId: unknown) => {
    const { sessionId } = session
    const stop = new AbortController()
    turns.set(sessionId, stop)
    const grants = allowed.get(sessionId) ?? new Set()
    allowed.set(sessionId, grants)
    const turn = new Turn(client, session, stop.signal, pauseMs, grants)
    try {
      if (!session.title) {
        // The first line of the first prompt becomes the title, cut to 60 characters. A blank
        // prompt gets the general title.
        session.title = text.trim().split('\n')[0]?.slice(0, 60) || words('Nouvelle session', 'New session')
        await turn.update({ sessionUpdate: 'session_info_update', title: session.title })
      }
      // `/essai silence` gives `silence`. Without a name after the command, the text is handled as
      // ordinary work.
      const name = /^\/essai\s+(\S+)/.exec(text)?.[1]
      await (name ? trial(name, turn, { requestId, remote, sent }) : work(turn, text))
      return { stopReason: 'end_turn' } as const
    } catch (error) {
      // After an abort, whatever error stopped the turn counts as the cancellation.
      if (stop.signal.aborted) return { stopReason: 'cancelled' } as const
      throw error
    } finally {
      // This also runs after a cancellation or an error, so the prompt and what the agent had said
      // by then stay in the history.
      turns.delete(sessionId)
      const messages = [
        ...session.messages,
        { from: 'user', text } as const,
        { from: 'agent', text: turn.said } as const,
      ]
      // The person may have changed the mode during the turn.
      const { mode } = store.session(sessionId) ?? session
      store.saveSession({ ...session, mode, messages, updatedAt: new Date().toISOString() })
    }
  }

  // Returns the level in force and the folder's own choice separately. A folder without a choice
  // gives `secrets` and null.
  const blur = (cwd: string) => {
    const level = store.folder(cwd).blur
    return { level: level ?? DEFAULT_LEVEL, folder: { level, default: DEFAULT_LEVEL } }
  }

  const app = agent({ name: 'kivo-dev' })
    .onRequest('initialize', () => ({
      protocolVersion: 1,
      agentInfo: { name: 'kivo', title: 'Kivo CLI', version },
      agentCapabilities: {
        loadSession: true,
        promptCapabilities: { image: true, embeddedContext: true },
        sessionCapabilities: { ...(listsSessions && { list: {} }), resume: {}, fork: {} },
        _meta: { kivo: { codeSettings: 1 } },
      },
    }))
    .onRequest('session/new', ({ params }) => {
      const { sessionId, mode } = create(params.cwd)
      return { sessionId, configOptions: configOptions(mode) }
    })
    .onRequest('session/fork', record, ({ params }) => {
      const { sessionId, mode } = create(String(params.cwd), find(params.sessionId))
      return { sessionId, configOptions: configOptions(mode) }
    })
    .onRequest('session/load', async ({ params, client }) => {
      const session = find(params.sessionId)
      // The history is sent before the answer, so the application has it all when loading is
      // reported as done. `session/resume` skips this step.
      await replay(client, session)
      return { configOptions: configOptions(session.mode) }
    })
    .onRequest('session/resume', ({ params }) => ({ configOptions: configOptions(find(params.sessionId).mode) }))
    .onRequest('session/list', record, ({ params }) => {
      if (!listsSessions) throw RequestError.methodNotFound('session/list')
      const withArchived = kivoMeta(params).includeArchived === true
      const sessions = store.sessions(String(params.cwd)).filter(({ archived }) => withArchived || !archived)
      // The cursor is an offset as text. With 45 sessions, the pages start at 0, 20 and 40, and
      // the last one has no `nextCursor`.
      const start = Number(params.cursor ?? 0)
      const next = start + PAGE
      return {
        sessions: sessions
          .slice(start, next)
          .map(({ sessionId, cwd, title, updatedAt }) => ({ sessionId, cwd, title, updatedAt })),
        ...(next < sessions.length ? { nextCursor: String(next) } : {}),
      }
    })
    .onRequest('session/set_config_option', record, ({ params }) => {
      const session = find(params.sessionId)
      // A value outside the list gives undefined and is refused below, so no unknown mode reaches
      // the store.
      const mode = MODES.find((value) => value === params.value)
      if (params.configId !== 'permission_mode' || !mode) throw RequestError.invalidParams()
      // Only this mode needs the launch option and the key. The others can be chosen freely.
      if (mode === 'unrestricted') {
        if (!unrestricted) throw new RequestError(-32602, 'Le mode Sans limite n’est pas débloqué.')
        requireConfirmation(params)
      }
      store.saveSession({ ...session, mode })
      return { configOptions: configOptions(mode) }
    })
    .onRequest('session/prompt', ({ params, client, requestId }) => {
      // A block that isn't text, such as an image, leaves only an empty line.
      const text = params.prompt.map((block) => (block.type === 'text' ? block.text : '')).join('\n')
      return answer(client, find(params.sessionId), text, requestId)
    })
    .onNotification('session/cancel', ({ params }) => turns.get(params.sessionId)?.abort())
    .onRequest('_kivo/session/delete', record, ({ params }) => {
      const ids = Array.isArray(params.sessionIds) ? params.sessionIds.map(String) : []
      // The existing ids are collected before the removal, because the lookup would find none of
      // them afterwards.
      const deleted = ids.filter((id) => store.session(id))
      for (const id of deleted) store.removeSession(id)
      return { deleted }
    })
    .onRequest('_kivo/permission/status', record, ({ params }) => {
      // Without a session id, the answer describes the folder in which the agent runs.
      const session = params.sessionId === undefined ? undefined : find(params.sessionId)
      const { keptMode } = store.folder(session?.cwd ?? process.cwd())
      const mode = session?.mode ?? keptMode ?? 'ask'
      return { mode, keep: keptMode === mode, keptMode, autonomous: 'allowed' }
    })
    .onRequest('_kivo/permission/keep', record, ({ params }) => {
      const { cwd, mode } = find(params.sessionId)
      const keep = params.keep === true
      if (keep) requireConfirmation(params)
      // The mode that the person saw in the question. If it was `ask` and the session is in `auto`
      // by now, keeping is refused, because nobody confirmed `auto`. Without this field, the
      // current mode counts as confirmed.
      const { confirmedMode = mode } = kivoMeta(params)
      if (keep && confirmedMode !== mode) throw new RequestError(-32602, 'Le mode a changé depuis la question.')
      store.saveFolder(cwd, { ...store.folder(cwd), keptMode: keep ? mode : null })
      return { keep }
    })
    .onRequest('_kivo/blur/status', record, () => blur(process.cwd()))
    .onRequest('_kivo/blur/folder', record, ({ params }) => {
      const cwd = process.cwd()
      // An unknown or missing level becomes null, which returns the folder to the default.
      const level = LEVELS.find((value) => value === params.level) ?? null
      // Only a weaker protection needs the key. From `strict` to the default goes from 3 to 1 and
      // must be confirmed, while `off` to `detect` stays at 0 and passes.
      if (STRENGTH[level ?? DEFAULT_LEVEL] < STRENGTH[blur(cwd).level]) requireConfirmation(params)
      store.saveFolder(cwd, { ...store.folder(cwd), blur: level })
      return blur(cwd)
    })
    .onRequest('_kivo/trash/restore', record, () => ({ restored: restoreFiles(process.cwd()) }))
    .onRequest('_kivo/remote/check', record, ({ params }) => {
      requireConfirmation(params)
      const { mode } = find(params.sessionId)
      return { ok: true, mode, blur: { mode: blur(process.cwd()).level }, active: remote.active }
    })
    .onRequest('_kivo/remote/start', record, async ({ params, client }) => {
      requireConfirmation(params)
      await remote.start(client, find(params.sessionId).sessionId)
      return {}
    })
    .onRequest('_kivo/remote/stop', record, async ({ params, client }) => {
      requireConfirmation(params)
      await remote.stop(client)
      return {}
    })
    .onRequest('_kivo/remote/accept', record, async ({ params, client }) => {
      requireConfirmation(params)
      // Anything but a literal `true` counts as a refusal.
      await remote.accept(client, params.attach, params.ok === true)
      return {}
    })

  const { readable, writable } = ndJsonStream(
    Writable.toWeb(process.stdout),
    // The types of Node's own web streams and of the browser's differ in details that do not matter here.
    Readable.toWeb(process.stdin) as ReadableStream<Uint8Array>,
  )
  /** The last request to the application, because some notifications must name it. */
  const sent = { requestId: undefined as unknown }
  const writer = writable.getWriter()
  // Passes each message on and notes the id of outgoing requests. Answers have no method and
  // notifications no id, so neither changes `sent`.
  const watched = new WritableStream<AnyMessage>({
    write(message) {
      if ('method' in message && 'id' in message) sent.requestId = message.id
      return writer.write(message)
    },
  })
  await app.connect({ readable, writable: watched }).closed
  // Turns may still wait for an answer that can't come any more, so they are aborted once the
  // connection is closed.
  for (const stop of turns.values()) stop.abort()
}

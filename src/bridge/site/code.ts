/*
 * Builds the table of functions through which the Code page reaches the local agent. Entries pair
 * an IPC channel with a converter: for calls it shapes the page's arguments into one payload, and
 * for listeners it turns a message into an array of arguments, or undefined when the message has
 * the wrong shape. Most calls replace bad values with a default, but `send` and
 * `connectorRecorded` throw. Messages about a connection pass through `ofConnection`, which puts
 * the connection's id first.
 */
import { isRpcId, MAX_SEND_BYTES, readWorkspaceId, utf8Length } from '../../shared/agent/codeBridge.ts'
import { CODE_IPC } from '../../shared/channels.ts'
import { isRecord, recordOf } from '../../shared/core/json.ts'
import type { CodeApi } from '../../shared/site/kivoAI.ts'
import { CODE_BRIDGE_VERSION } from '../../shared/site/siteBridge.ts'
import { ask, type FamilyOf, hear, order, tell, textOr } from './members.ts'
import { panelsFamily } from './panels.ts'
import { previewFamily } from './preview.ts'

const MAX_SESSION_ID = 200
const MAX_DOCUMENT_PATH = 4096
/**
 * Bounds the text that arrives for `onAddToMessage`. What the page itself sends has a separate
 * limit, `MAX_SEND_BYTES`, counted in UTF-8 bytes.
 */
const MAX_ADDED_TEXT = 20_000

const folder = (folderId: unknown) => ({ folderId: textOr(folderId) })
const connection = (connId: unknown) => ({ connId: textOr(connId) })

/**
 * Optional keys are left out rather than sent as undefined, since spreading false or undefined
 * adds nothing. `allowUntrusted` needs the boolean true: with 'true' or 1 the key is absent, as if
 * the page had not asked.
 */
function start(folderId: unknown, options: unknown) {
  const { workspaceId, allowUntrusted } = recordOf(options)
  const workspace = readWorkspaceId(workspaceId)
  return {
    ...folder(folderId),
    ...(workspace !== undefined && { workspaceId: workspace }),
    ...(allowUntrusted === true && { allowUntrusted }),
  }
}

function send(connId: unknown, text: unknown) {
  if (typeof connId !== 'string') throw new TypeError('Session inconnue.')
  if (typeof text !== 'string') throw new TypeError('Le message doit être un objet JSON simple.')
  // UTF-8 needs at least one byte for each unit of `length`, so a text that is too long by
  // `length` is refused without counting its bytes. The count is still needed for the rest: 'é'
  // has length 1 but takes 2 bytes.
  if (text.length > MAX_SEND_BYTES || utf8Length(text) > MAX_SEND_BYTES) {
    throw new RangeError('Message trop gros (2 Mo au plus).')
  }
  return { connId, text }
}

/**
 * Both ids must be valid or the call throws; `ok` is false for anything but true.
 */
function connectorRecorded(connId: unknown, requestId: unknown, ok: unknown) {
  if (typeof connId !== 'string' || !isRpcId(requestId)) {
    throw new TypeError('connectorRecorded : connId et requestId attendus.')
  }
  return { connId, requestId, ok: ok === true }
}

/** Returns a reader for messages about one connection. `read` returns the listener's second argument. */
function ofConnection(read: (message: Readonly<Record<string, unknown>>) => unknown) {
  return (message: unknown) => {
    if (!isRecord(message) || typeof message.connId !== 'string') return undefined
    // Undefined from `read` voids the whole message, so an id is never returned without its
    // content.
    const told = read(message)
    return told === undefined ? undefined : [message.connId, told]
  }
}

const recordOr = (value: unknown) => (isRecord(value) ? value : undefined)

/**
 * Builds a new object from named fields, so an extra field on the event does not reach the page.
 * An unknown type, or a known one without its `outcome` record or `tool` text, gives undefined.
 */
function readApproval(event: unknown) {
  if (!isRecord(event)) return undefined
  const { type, requestId, outcome, tool } = event
  if (type === 'answered' && isRecord(outcome)) return { type, requestId, outcome }
  if (type === 'record-connector' && typeof tool === 'string') {
    return { type, requestId, tool, arguments: event.arguments }
  }
  return undefined
}

/**
 * Blank text, such as three spaces, gives undefined instead of an empty addition. The trim serves
 * this test alone; the text returned keeps its outer spaces.
 */
function readAddedText(message: unknown) {
  const text = textOr(isRecord(message) && message.text, MAX_ADDED_TEXT)
  return text.trim() === '' ? undefined : [text]
}

/** The functions of the Code page that work with the local coding agent. */
export const codeFamily: FamilyOf<CodeApi> = {
  version: CODE_BRIDGE_VERSION,
  approvalsInApp: true,
  confirmsSessionDelete: true,
  announcesQuestions: true,
  followsWorkspace: true,
  confirmsCodeSettings: true,
  trustsFolders: true,
  forgetsFolders: true,
  sharesRemote: true,

  status: ask(CODE_IPC.status),
  signIn: ask(CODE_IPC.signIn),
  signOut: ask(CODE_IPC.signOut),

  pickFolder: ask(CODE_IPC.pickFolder),
  recentFolders: ask(CODE_IPC.recentFolders),
  forgetFolder: order(CODE_IPC.forgetFolder, folder),
  copyFolderPath: order(CODE_IPC.copyFolderPath, folder),
  relocateFolder: ask(CODE_IPC.relocateFolder, folder),
  revealFolder: order(CODE_IPC.revealFolder, folder),
  openInEditor: ask(CODE_IPC.openInEditor, folder),
  openTerminal: ask(CODE_IPC.openTerminal, folder),
  onFoldersChanged: hear(CODE_IPC.foldersChanged, () => []),

  start: ask(CODE_IPC.start, start),
  send: tell(CODE_IPC.send, send, 'json', 'message'),
  stop: order(CODE_IPC.stop, connection),
  requestTrust: ask(CODE_IPC.requestTrust, connection),
  onMessage: hear(
    CODE_IPC.message,
    ofConnection(({ message }) => recordOr(message)),
  ),
  onExit: hear(
    CODE_IPC.exit,
    ofConnection(({ info }) => recordOr(info)),
  ),
  onApproval: hear(
    CODE_IPC.approval,
    ofConnection(({ event }) => readApproval(event)),
  ),
  onTrust: hear(
    CODE_IPC.trust,
    ofConnection(({ trusted }) => (typeof trusted === 'boolean' ? { trusted } : undefined)),
  ),

  shareRemote: order(CODE_IPC.remoteShare, (connId, sessionId) => ({
    ...connection(connId),
    sessionId: textOr(sessionId, MAX_SESSION_ID),
  })),
  stopRemote: order(CODE_IPC.remoteStop, connection),
  onRemote: hear(
    CODE_IPC.remote,
    ofConnection(({ remote }) => recordOr(remote)),
  ),

  openDocument: order(CODE_IPC.openDocument, (connId, path) => ({
    ...connection(connId),
    path: textOr(path, MAX_DOCUMENT_PATH),
  })),
  openInstructions: order(CODE_IPC.openInstructions, (connId, scope) => ({
    ...connection(connId),
    scope: scope === 'personal' ? scope : 'folder',
  })),
  revealTrash: order(CODE_IPC.revealTrash),
  connectorRecorded: tell(CODE_IPC.connectorRecorded, connectorRecorded),
  onAddToMessage: hear(CODE_IPC.addToMessage, readAddedText),

  preview: previewFamily,
  panels: panelsFamily,
}

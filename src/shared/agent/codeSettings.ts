import type { AgentMode } from '../approvals/kinds.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isSessionId } from './codeBridge.ts'

/** How far an agent may go on its own in a session, and how much it hides from the models: its settings, as it tells them. */

/** From the most careful mode to the freest. */
const MODES = ['ask', 'edits', 'auto', 'unrestricted'] as const satisfies readonly (AgentMode | 'ask')[]
export type PermissionMode = (typeof MODES)[number]

/** How strongly each level protects; the first two only watch. */
const BLUR_RANK = { off: 0, detect: 0, secrets: 1, redact: 2, strict: 3 } as const
export type BlurLevel = keyof typeof BLUR_RANK

export const PERMISSION_STATUS = '_kivo/permission/status'
const PERMISSION_KEEP = '_kivo/permission/keep'
export const BLUR_STATUS = '_kivo/blur/status'
const BLUR_FOLDER = '_kivo/blur/folder'

const MODE_OPTION = 'permission_mode'

export function isPermissionMode(value: unknown): value is PermissionMode {
  return MODES.some((mode) => mode === value)
}

function isBlurLevel(value: unknown): value is BlurLevel {
  return typeof value === 'string' && Object.hasOwn(BLUR_RANK, value)
}

/** The application's own part of a message: agent and application add to the protocol there. */
function kivoOf(holder: unknown): JsonRecord {
  return recordOf(recordOf(recordOf(holder)._meta).kivo)
}

/** Whether a message asks for another permission mode, known or not. */
export function changesMode({ method, params }: JsonRecord): boolean {
  return method === 'session/set_config_option' && recordOf(params).configId === MODE_OPTION
}

export function readModeChange(message: JsonRecord): { sessionId: string; mode: PermissionMode } | undefined {
  const { sessionId, value: mode } = recordOf(message.params)
  return changesMode(message) && isSessionId(sessionId) && isPermissionMode(mode) ? { sessionId, mode } : undefined
}

/**
 * Whether a mode makes the agent more careful than it is now, and than the application last let it be: the agent may not
 * have taken the last change yet.
 */
export function isModeDescent(target: PermissionMode, now?: PermissionMode, sent: PermissionMode | undefined = now) {
  const below = (mode: PermissionMode) => MODES.indexOf(target) < MODES.indexOf(mode)
  return now !== undefined && sent !== undefined && below(now) && below(sent)
}

/** What an agent message says of its autonomous modes, if anything. */
export function readAutonomy(message: JsonRecord): 'allowed' | 'denied' | undefined {
  const lists = [recordOf(message.result).configOptions, recordOf(recordOf(message.params).update).configOptions]
  for (const options of lists) {
    const option = Array.isArray(options)
      ? options.find((each) => isRecord(each) && each.id === MODE_OPTION)
      : undefined
    if (!option) continue
    const { autonomous } = kivoOf(option)
    return autonomous === 'denied' || autonomous === 'unknown' ? 'denied' : 'allowed'
  }
  return undefined
}

/** Whether an agent, in its answer to `initialize`, offers the settings that are asked and changed here. */
export function announcesCodeSettings({ result }: JsonRecord): boolean {
  const { codeSettings } = kivoOf(recordOf(result).agentCapabilities)
  return Number.isInteger(codeSettings) && Number(codeSettings) >= 1
}

/** A request to keep the session's mode for the next sessions of the folder, or to keep it no longer. */
export function readKeepRequest({ method, params }: JsonRecord): { sessionId: string; keep: boolean } | undefined {
  const { sessionId, keep } = recordOf(params)
  return method === PERMISSION_KEEP && isSessionId(sessionId) && typeof keep === 'boolean'
    ? { sessionId, keep }
    : undefined
}

/** A request for another level in the folder; null goes back to its default. */
export function readBlurFolderRequest({ method, params }: JsonRecord): { level: BlurLevel | null } | undefined {
  const { level } = recordOf(params)
  return method === BLUR_FOLDER && (level === null || isBlurLevel(level)) ? { level } : undefined
}

interface PermissionStatus {
  mode: PermissionMode
  /** The folder keeps this mode for its next sessions. */
  keep: boolean
  keptMode: PermissionMode | null
  autonomous: 'allowed' | 'denied'
}

export function readPermissionStatus(reply: JsonRecord | null): PermissionStatus | undefined {
  const result = reply?.result
  if (!isRecord(result)) return undefined
  return {
    mode: isPermissionMode(result.mode) ? result.mode : 'ask',
    keep: result.keep === true,
    keptMode: isPermissionMode(result.keptMode) ? result.keptMode : null,
    autonomous: result.autonomous === 'denied' ? 'denied' : 'allowed',
  }
}

interface BlurStatus {
  /** In force now. */
  level: BlurLevel
  /** The folder's own, and what it has without one. */
  folderLevel: BlurLevel | null
  folderDefault: BlurLevel
}

export function readBlurStatus(reply: JsonRecord | null): BlurStatus | undefined {
  const { level, folder } = recordOf(reply?.result)
  const { level: folderLevel, default: folderDefault } = recordOf(folder)
  if (!isBlurLevel(level) || !isBlurLevel(folderDefault)) return undefined
  return { level, folderLevel: isBlurLevel(folderLevel) ? folderLevel : null, folderDefault }
}

/** The protection that the person counts on: the stronger of what is in force and what the folder has on record. */
export function blurFloor({ level, folderLevel, folderDefault }: BlurStatus): BlurLevel {
  const recorded = folderLevel ?? folderDefault
  return BLUR_RANK[recorded] > BLUR_RANK[level] ? recorded : level
}

export function blurLowers(wanted: BlurLevel | null, status: BlurStatus): boolean {
  return BLUR_RANK[wanted ?? status.folderDefault] < BLUR_RANK[blurFloor(status)]
}

/** A message without the marks by which the application tells the agent that the person agreed. */
export function withoutAppConfirm(message: JsonRecord): JsonRecord {
  const { appConfirm, confirmedMode, ...kivo } = kivoOf(message.params)
  return appConfirm === undefined && confirmedMode === undefined ? message : withKivo(message, kivo)
}

export function withAppConfirm(message: JsonRecord, appConfirm: string): JsonRecord {
  return withKivo(message, { ...kivoOf(message.params), appConfirm })
}

/** Names the mode that the person saw when they agreed to keep it. */
export function withConfirmedMode(message: JsonRecord, confirmedMode: PermissionMode): JsonRecord {
  return withKivo(message, { ...kivoOf(message.params), confirmedMode })
}

function withKivo(message: JsonRecord, kivo: JsonRecord): JsonRecord {
  const params = recordOf(message.params)
  return { ...message, params: { ...params, _meta: { ...recordOf(params._meta), kivo } } }
}

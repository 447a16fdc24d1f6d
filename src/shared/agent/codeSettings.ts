import type { AgentMode } from '../approvals/kinds.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isSessionId } from './codeBridge.ts'

/** The agent's own settings: how far it may act without asking, and how much data it hides from the models. */

/** The permission modes, from the most careful to the freest. */
const MODES = ['ask', 'edits', 'auto', 'unrestricted'] as const satisfies readonly (AgentMode | 'ask')[]
export type PermissionMode = (typeof MODES)[number]

/** How strongly each level protects. `off` and `detect` hide nothing. */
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

/** Returns the `_meta.kivo` record, where the application and the agent extend the protocol. */
function kivoOf(holder: unknown): JsonRecord {
  return recordOf(recordOf(recordOf(holder)._meta).kivo)
}

/** Returns true when a message requests another permission mode, even an unknown one. */
export function changesMode({ method, params }: JsonRecord): boolean {
  return method === 'session/set_config_option' && recordOf(params).configId === MODE_OPTION
}

export function readModeChange(message: JsonRecord): { sessionId: string; mode: PermissionMode } | undefined {
  const { sessionId, value: mode } = recordOf(message.params)
  return changesMode(message) && isSessionId(sessionId) && isPermissionMode(mode) ? { sessionId, mode } : undefined
}

/**
 * Returns true when the target mode is more careful than the agent's current mode and than the last mode that the
 * application sent. The agent may not have applied that last change yet.
 */
export function isModeDescent(target: PermissionMode, now?: PermissionMode, sent: PermissionMode | undefined = now) {
  const below = (mode: PermissionMode) => MODES.indexOf(target) < MODES.indexOf(mode)
  return now !== undefined && sent !== undefined && below(now) && below(sent)
}

/** Returns whether the agent's message allows autonomous modes, or undefined when it doesn't say so. */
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

/** Returns true when the agent's response to `initialize` announces support for these settings. */
export function announcesCodeSettings({ result }: JsonRecord): boolean {
  const { codeSettings } = kivoOf(recordOf(result).agentCapabilities)
  return Number.isInteger(codeSettings) && Number(codeSettings) >= 1
}

/** Reads a request to keep the session's mode for the folder's next sessions, or to stop keeping it. */
export function readKeepRequest({ method, params }: JsonRecord): { sessionId: string; keep: boolean } | undefined {
  const { sessionId, keep } = recordOf(params)
  return method === PERMISSION_KEEP && isSessionId(sessionId) && typeof keep === 'boolean'
    ? { sessionId, keep }
    : undefined
}

/** Reads a request to change the folder's blur level. Null restores the folder's default. */
export function readBlurFolderRequest({ method, params }: JsonRecord): { level: BlurLevel | null } | undefined {
  const { level } = recordOf(params)
  return method === BLUR_FOLDER && (level === null || isBlurLevel(level)) ? { level } : undefined
}

interface PermissionStatus {
  mode: PermissionMode
  /** True when the folder's next sessions start in this mode. */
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
  /** The level in force. */
  level: BlurLevel
  /** The folder's own level, or null when it uses `folderDefault`. */
  folderLevel: BlurLevel | null
  folderDefault: BlurLevel
}

export function readBlurStatus(reply: JsonRecord | null): BlurStatus | undefined {
  const { level, folder } = recordOf(reply?.result)
  const { level: folderLevel, default: folderDefault } = recordOf(folder)
  if (!isBlurLevel(level) || !isBlurLevel(folderDefault)) return undefined
  return { level, folderLevel: isBlurLevel(folderLevel) ? folderLevel : null, folderDefault }
}

/** Returns the protection that the person relies on: the stronger of the current and the folder's stored level. */
export function blurFloor({ level, folderLevel, folderDefault }: BlurStatus): BlurLevel {
  const recorded = folderLevel ?? folderDefault
  return BLUR_RANK[recorded] > BLUR_RANK[level] ? recorded : level
}

export function blurLowers(wanted: BlurLevel | null, status: BlurStatus): boolean {
  return BLUR_RANK[wanted ?? status.folderDefault] < BLUR_RANK[blurFloor(status)]
}

/** Removes the marks that tell the agent that the person agreed. Only the application may set them. */
export function withoutAppConfirm(message: JsonRecord): JsonRecord {
  const { appConfirm, confirmedMode, ...kivo } = kivoOf(message.params)
  return appConfirm === undefined && confirmedMode === undefined ? message : withKivo(message, kivo)
}

export function withAppConfirm(message: JsonRecord, appConfirm: string): JsonRecord {
  return withKivo(message, { ...kivoOf(message.params), appConfirm })
}

/** Adds the mode that the person saw when they agreed to keep it. */
export function withConfirmedMode(message: JsonRecord, confirmedMode: PermissionMode): JsonRecord {
  return withKivo(message, { ...kivoOf(message.params), confirmedMode })
}

function withKivo(message: JsonRecord, kivo: JsonRecord): JsonRecord {
  const params = recordOf(message.params)
  return { ...message, params: { ...params, _meta: { ...recordOf(params._meta), kivo } } }
}

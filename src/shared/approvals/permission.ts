import { utf8Length } from '../agent/codeBridge.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { diffText, type LineDiff } from '../core/lineDiff.ts'
import { fillText } from '../texts/language.ts'
import {
  type Connector,
  type ConnectorFamily,
  type ConnectorField,
  connectorOf,
  filesOf,
  previewOf,
  totalRecipients,
} from './connectors.ts'
import { folderName } from './details.ts'
import { outsideFolder, relativeToFolder } from './inFolder.ts'
import { textOf, visible } from './visible.ts'

/** The limit for a request, in characters and in UTF-8 bytes. A person could not read a larger one anyway. */
const MAX_APPROVAL_BYTES = 1024 * 1024
/** The limit for the indented JSON. Without it, a few bytes of deep nesting could fill the memory. */
const MAX_LAID_OUT = 2 * MAX_APPROVAL_BYTES
const OPTION_ID = /^[A-Za-z0-9_.:-]{1,64}$/
const MAX_REFUSED_TITLE = 200

export type OptionTone = 'allow' | 'always' | 'reject' | 'danger'

/** A button of a question. Every tone except `reject` accepts. */
export interface ApprovalOption {
  optionId: string
  label: string
  tone: OptionTone
  /** True for a cautious option that is drawn as the main button. */
  primary?: true
  /** True for an accepting option that is drawn without fill. */
  quiet?: true
}

/** Returns true when choosing this option accepts the question. */
export const accepts = ({ tone }: ApprovalOption) => tone !== 'reject'

const OPTION_KINDS = ['allow_once', 'allow_always', 'reject_once', 'reject_always'] as const
type OptionKind = (typeof OPTION_KINDS)[number]

/** The button texts in the language of the interface. `allow_other` contains `{name}`, which the agent provides. */
export type OptionNames = Partial<Record<OptionKind | 'allow_other' | 'delete_trash' | 'delete_now', string>>

const OPTION_LABELS: Record<OptionKind, { label: string; tone: OptionTone }> = {
  allow_once: { label: 'Autoriser une fois', tone: 'allow' },
  allow_always: { label: 'Toujours autoriser', tone: 'always' },
  reject_once: { label: 'Refuser', tone: 'reject' },
  reject_always: { label: 'Toujours refuser', tone: 'reject' },
}

function optionKind(kind: unknown): OptionKind | undefined {
  return OPTION_KINDS.find((known) => known === kind)
}

/** Returns the tone of the agent's option. An unknown kind counts as accepting. */
function optionTone(kind: unknown): OptionTone {
  const known = optionKind(kind)
  return known ? OPTION_LABELS[known].tone : 'allow'
}

const STEPS = ['execute', 'edit', 'read', 'delete', 'move', 'search', 'fetch', 'think'] as const
type PermissionStep = (typeof STEPS)[number] | 'create' | 'connector' | 'other'

const DELETION_KINDS = ['tool', 'patch', 'rm', 'git_clean', 'git_reset', 'git_discard'] as const
const DELETION_MAX_PATHS = 50
const DELETION_MAX_PATH = 300
const DELETION_MAX_MORE = 1_000_000

/** What the agent reports that a step will delete. */
export interface DeletionNotice {
  kinds: (typeof DELETION_KINDS)[number][]
  paths: string[]
  more: number
  /** True when the agent could not list everything. */
  unread: boolean
  trash: boolean
}

/** The kinds of commands that publish something. `unrestricted_launch` starts an agent that asks for no permission. */
const PUBLISH_KINDS = [
  'git_push',
  'pr_create',
  'deploy',
  'package_publish',
  'forge_write',
  'unrestricted_launch',
] as const
type PublishKind = (typeof PUBLISH_KINDS)[number]

export interface ConnectorView {
  service: string
  action: string
  family: ConnectorFamily
  fields: ConnectorField[]
  recipients: number
}

export interface ShownPath {
  path: string
  outside: boolean
  /** True for the project folder itself. */
  whole?: true
}

/** A setting that changes what a command does but is not part of its text. */
interface CommandSetting {
  kind: 'args' | 'folder' | 'env'
  text: string
}

/** Everything that the approval view shows of a request. Hidden characters are already marked in every text. */
export interface PermissionDetails {
  kind: 'permission'
  step: PermissionStep
  title: string | undefined
  command: string | undefined
  /** Missing when there are none. */
  settings?: CommandSetting[]
  description: string | undefined
  args: string | undefined
  connector: ConnectorView | undefined
  diffs: (ShownPath & { diff: LineDiff })[]
  locations: ShownPath[]
  /** The full paths outside the project folder. */
  outside: string[]
  options: ApprovalOption[]
  hidden: boolean
  deletion?: DeletionNotice
  publish?: { kinds: PublishKind[]; unrestricted: Unrestricted | undefined }
}

/** Whether the unrestricted mode is locked or unlocked on this computer. */
export type Unrestricted = 'locked' | 'unlocked'

type PermissionRead =
  | { ok: true; details: PermissionDetails }
  | { ok: false; reason: 'too_big' | 'unreadable' | 'connector_args'; title: string }

type See = (value: unknown) => string
const seeOnly: See = (value) => visible(value).text

/** Returns the JSON text of a value, or undefined when it has none. */
function jsonOf(value: unknown, indent?: number): string | undefined {
  try {
    return JSON.stringify(value, null, indent)
  } catch {
    return undefined
  }
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function kivoMeta(params: unknown): JsonRecord | undefined {
  const meta = recordOf(recordOf(params)._meta).kivo
  return isRecord(meta) ? meta : undefined
}

function readDeletion(params: unknown, see: See = seeOnly): DeletionNotice | undefined {
  const meta = kivoMeta(params)
  if (!meta || !Object.hasOwn(meta, 'delete')) return undefined
  const notice = meta.delete
  if (!isRecord(notice)) return { kinds: [], paths: [], more: 0, unread: true, trash: false }
  const declared = listOf(notice.kinds)
  const kinds = DELETION_KINDS.filter((kind) => declared.includes(kind))
  const given = listOf(notice.paths).filter((path) => typeof path === 'string' && path !== '')
  const paths = given.slice(0, DELETION_MAX_PATHS).map((path) => {
    const shown = see(path)
    return shown.length > DELETION_MAX_PATH ? `${shown.slice(0, DELETION_MAX_PATH - 1)}…` : shown
  })
  const more = typeof notice.more === 'number' && Number.isInteger(notice.more) ? Math.max(notice.more, 0) : 0
  return {
    kinds,
    paths,
    more: Math.min(more, DELETION_MAX_MORE) + given.length - paths.length,
    unread: notice.unread === true || !Array.isArray(notice.paths),
    trash: notice.trash === true && kinds.length === 1 && kinds[0] === 'tool',
  }
}

function readOptions(options: unknown[], names: OptionNames, see: See): ApprovalOption[] | undefined {
  const read: ApprovalOption[] = []
  for (const option of options) {
    if (!isRecord(option) || typeof option.optionId !== 'string' || !OPTION_ID.test(option.optionId)) return undefined
    const { optionId, kind, name } = option
    const known = optionKind(kind)
    const label = known
      ? names[known] || OPTION_LABELS[known].label
      : fillText(names.allow_other || 'Autoriser : « {name} »', { name: see(name) || optionId })
    read.push({ optionId, label, tone: optionTone(kind) })
  }
  // With two buttons of the same id, a refusal could reach the agent as a yes.
  const distinct = new Set(read.map(({ optionId }) => optionId)).size === read.length
  return distinct && read.length > 0 ? read : undefined
}

/** Returns the two buttons of a deletion: allow once, and the refusal as the main button. */
function deletionOptions(options: ApprovalOption[], trash: boolean, names: OptionNames): ApprovalOption[] | undefined {
  const allow = options.find((option) => option.tone === 'allow')
  const reject = options.find((option) => option.tone === 'reject')
  if (!allow || !reject) return undefined
  const label = trash ? names.delete_trash || 'Mettre à la corbeille' : names.delete_now || 'Supprimer'
  return [
    { ...allow, label, tone: 'danger' },
    { ...reject, primary: true },
  ]
}

/** Returns the arguments that are not already shown as the command or its description. */
function otherArgs(rawInput: unknown, hasCommand: boolean): unknown {
  if (!isRecord(rawInput)) return rawInput ?? undefined
  const { command, description, ...others } = rawInput
  const args = hasCommand ? others : rawInput
  return Object.keys(args).length > 0 ? args : undefined
}

/** The argument names that agents use for each setting, in lower case without `_` and `-`. */
const SETTING_NAMES: Readonly<Record<CommandSetting['kind'], readonly string[]>> = {
  args: ['args', 'arguments', 'argv', 'stdin', 'input'],
  folder: ['cwd', 'workdir', 'workingdir', 'workingdirectory', 'directory'],
  env: ['env', 'environment', 'envvars', 'environmentvariables'],
}
const SETTING_KINDS = ['args', 'folder', 'env'] as const

/** Returns a list or record of settings as text with one setting per line. */
function linesOf(value: unknown): string {
  if (typeof value === 'string') return value
  if (Array.isArray(value)) return value.map(linesOf).join('\n')
  if (!isRecord(value)) return textOf(value)
  const { name, value: itsValue, ...others } = value
  const pairs =
    typeof name === 'string' && Object.keys(others).length === 0 ? [[name, itsValue]] : Object.entries(value)
  return pairs.map(([key, each]) => `${key}=${typeof each === 'string' ? each : (jsonOf(each) ?? '')}`).join('\n')
}

function commandSettings(input: JsonRecord, marker: Marker): CommandSetting[] {
  return Object.entries(input).flatMap(([name, value]): CommandSetting[] => {
    const plain = name.toLowerCase().replace(/[_-]/g, '')
    const kind = SETTING_KINDS.find((each) => SETTING_NAMES[each].includes(plain))
    const text = kind ? linesOf(value) : ''
    if (!kind || text.trim() === '') return []
    if (kind !== 'folder') return [{ kind, text: marker.see(text) }]
    const place = marker.place(text)
    return place.whole ? [] : [{ kind, text: place.path }]
  })
}

/** Returns true when the title only repeats the command or a path that the view shows anyway. */
function repeats(title: string, command: string | undefined, paths: readonly string[]): boolean {
  const plain = (text: string) => text.replace(/\s+/g, ' ').trim()
  const short = plain(title)
  // When the path is only the end of a longer word, the title names something else.
  const names = (path: string) =>
    path !== '' && short.endsWith(path) && !/[\p{L}\p{N}]$/u.test(short.slice(0, -path.length))
  return short === '' || short === plain(command ?? '') || paths.some((path) => names(plain(path)))
}

/** Marks hidden characters in every text that is shown, and collects what the person must be warned about. */
class Marker {
  readonly #folder: string
  hidden = false
  /** The full paths outside the project folder. */
  readonly outside = new Set<string>()

  constructor(folder: string) {
    this.#folder = folder
  }

  readonly see: See = (value) => {
    const { text, found } = visible(value)
    this.hidden ||= found
    return text
  }

  /** Returns a path as it is shown: relative inside the project folder, otherwise in full. */
  place(value: unknown): ShownPath {
    const path = textOf(value)
    const whole = this.see(path)
    if (outsideFolder(path, this.#folder)) {
      this.outside.add(whole)
      return { path: whole, outside: true }
    }
    const relative = relativeToFolder(path, this.#folder)
    if (relative === '.') return { path: whole, outside: false, whole: true }
    return { path: relative === undefined ? whole : seeOnly(relative), outside: false }
  }
}

function connectorView(
  tool: Connector,
  rawInput: unknown,
  fields: readonly ConnectorField[],
  marker: Marker,
): ConnectorView {
  const { see } = marker
  for (const file of filesOf(rawInput)) marker.place(file)
  return {
    service: see(tool.service),
    action: see(tool.action),
    family: tool.family,
    fields: fields.map((field) => ({ ...field, key: see(field.key), text: see(field.text) })),
    recipients: totalRecipients(fields),
  }
}

type ShownDiff = PermissionDetails['diffs'][number]

function readDiffs(content: unknown, marker: Marker): { diffs: ShownDiff[]; onlyNewFiles: boolean } {
  const diffs: ShownDiff[] = []
  let onlyNewFiles = true
  for (const item of listOf(content)) {
    if (!isRecord(item) || item.type !== 'diff' || typeof item.newText !== 'string') continue
    const oldText = typeof item.oldText === 'string' ? marker.see(item.oldText) : ''
    if (oldText !== '') onlyNewFiles = false
    // Hidden characters are marked before the lines are split, so that a change of line endings alone is visible.
    const diff = diffText(oldText, marker.see(item.newText), 3, Number.POSITIVE_INFINITY)
    diffs.push({ ...marker.place(item.path), diff })
  }
  return { diffs, onlyNewFiles: onlyNewFiles && diffs.length > 0 }
}

function stepOf(kind: unknown): PermissionStep {
  return STEPS.find((step) => step === kind) ?? 'other'
}

function isTooBig(params: unknown): boolean {
  if (params === undefined) return false
  const json = jsonOf(params)
  if (json === undefined || json.length > MAX_APPROVAL_BYTES || utf8Length(json) > MAX_APPROVAL_BYTES) return true
  return (jsonOf(params, 2)?.length ?? Number.POSITIVE_INFINITY) > MAX_LAID_OUT
}

/**
 * Converts the agent's permission request into what the person sees. A request that can't be shown completely is
 * refused here, so the person can't accept it.
 */
export function readPermissionRequest(
  params: unknown,
  folder: string,
  names: OptionNames,
  opts: { unrestricted?: Unrestricted | undefined } = {},
): PermissionRead {
  const call = isRecord(params) && isRecord(params.toolCall) ? params.toolCall : undefined
  const shortTitle = seeOnly(textOf(call?.title).slice(0, MAX_REFUSED_TITLE))
  if (isTooBig(params)) return { ok: false, reason: 'too_big', title: shortTitle }
  const unreadable: PermissionRead = { ok: false, reason: 'unreadable', title: shortTitle }
  if (!isRecord(params) || !call || !Array.isArray(params.options)) return unreadable

  const marker = new Marker(folder)
  const { see, outside } = marker
  const offered = readOptions(params.options, names, see)
  const deletion = readDeletion(params, see)
  const options = deletion && offered ? deletionOptions(offered, deletion.trash, names) : offered
  if (!options) return unreadable

  const title = see(call.title)
  const { rawInput } = call
  const tool = connectorOf(call.title)
  const fields = tool && previewOf(rawInput)
  if (tool && !fields) return { ok: false, reason: 'connector_args', title }
  const connector = tool && fields && connectorView(tool, rawInput, fields, marker)

  const input = tool ? {} : recordOf(rawInput)
  // A blank command tells the person nothing, so all other arguments are shown in its place.
  const hasCommand = typeof input.command === 'string' && input.command.trim() !== ''
  const command = hasCommand ? see(input.command) : undefined
  const settings = hasCommand ? commandSettings(input, marker) : []
  const description = hasCommand && typeof input.description === 'string' ? see(input.description) : undefined
  const others = otherArgs(rawInput, hasCommand)
  const args = others === undefined ? undefined : see(jsonOf(others, 2))

  const { diffs, onlyNewFiles } = readDiffs(call.content, marker)
  const locations = listOf(call.locations).flatMap((location) =>
    isRecord(location) && textOf(location.path) !== '' ? [marker.place(location.path)] : [],
  )
  const step = stepOf(call.kind)
  const paths = [...diffs, ...locations].map(({ path }) => path)
  const declared = listOf(kivoMeta(params)?.publish)
  const publish = PUBLISH_KINDS.filter((kind) => declared.includes(kind))
  const details: PermissionDetails = {
    kind: 'permission',
    step: tool ? 'connector' : step === 'edit' && onlyNewFiles ? 'create' : step,
    title: tool || repeats(title, command, paths) ? undefined : title,
    command,
    ...(settings.length > 0 && { settings }),
    description,
    args,
    connector,
    diffs,
    locations,
    outside: [...outside],
    options,
    hidden: marker.hidden,
    ...(deletion && { deletion }),
    ...(publish.length > 0 && { publish: { kinds: publish, unrestricted: opts.unrestricted } }),
  }
  // A request with hidden characters, outside paths or a command that isn't shown loses its "always" options, unless
  // the agent offers no others.
  const isBlind = !tool && step === 'execute' && command === undefined
  const once = options.filter(({ tone }) => tone !== 'always')
  if ((details.hidden || outside.size > 0 || isBlind) && once.length > 0) details.options = once
  return { ok: true, details }
}

interface PermissionNotice {
  step: PermissionStep
  connector: { service: string; family: ConnectorFamily } | undefined
  /** The name of the project folder. */
  name: string
}

/** Returns the content of the notification for a pending question. Without `params` only `name` is meaningful. */
export function permissionNotice(params: unknown, folder: string): PermissionNotice {
  const call = recordOf(recordOf(params).toolCall)
  const tool = connectorOf(call.title)
  return {
    step: tool ? 'connector' : stepOf(call.kind),
    connector: tool && { service: seeOnly(tool.service), family: tool.family },
    name: folderName(folder).text,
  }
}

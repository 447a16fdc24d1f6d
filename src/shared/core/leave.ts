import type { Lang } from '../texts/language.ts'
import { t } from '../texts/messages.ts'

/** The work that would stop with a page: busy agents, terminals and a recording. */
export interface LeaveWork {
  readonly kivo: number
  readonly terminals: number
  /** The files with unsaved text in the editor. The text survives a reload of the page, but not a restart. */
  readonly unsaved: readonly string[]
  /** True while a page records a meeting. */
  readonly records: boolean
}

export const NO_WORK: LeaveWork = { kivo: 0, terminals: 0, unsaved: [], records: false }

export type LeaveAction = 'reload' | 'close' | 'quit' | 'update' | 'history'

export interface LeaveQuestion {
  readonly message: string
  readonly detail: string
  readonly yes: string
  readonly no: string
}

const runs = ({ kivo, terminals }: LeaveWork): boolean => kivo > 0 || terminals > 0

export const addWork = (a: LeaveWork, b: LeaveWork): LeaveWork => ({
  kivo: a.kivo + b.kivo,
  terminals: a.terminals + b.terminals,
  unsaved: [...new Set([...a.unsaved, ...b.unsaved])],
  records: a.records || b.records,
})

/** Returns true when an action that stops this work must be confirmed. */
export const mayLose = (work: LeaveWork): boolean => runs(work) || work.records || work.unsaved.length > 0

/** Returns the parts of the text keys that name the running work. The title names only Kivo when both run. */
function running({ kivo, terminals }: LeaveWork) {
  if (kivo > 0) return { title: 'Kivo', what: terminals > 0 ? 'Both' : 'Kivo' } as const
  return terminals > 1
    ? ({ title: 'Terminals', what: 'Terminals' } as const)
    : ({ title: 'Terminal', what: 'Terminal' } as const)
}

function unsavedTitle(lang: Lang, paths: readonly string[]): string {
  const [path = ''] = paths
  if (paths.length > 1) return t(lang, 'leave.titleUnsavedMany', { n: paths.length })
  return t(lang, 'leave.titleUnsaved', { name: path.slice(path.lastIndexOf('/') + 1) })
}

function titleOf(lang: Lang, work: LeaveWork, scope: 'window' | 'app'): string {
  const { title } = running(work)
  if (runs(work)) return t(lang, scope === 'app' ? `leave.appTitle${title}` : `leave.title${title}`)
  return work.records ? t(lang, 'leave.titleRecording') : unsavedTitle(lang, work.unsaved)
}

/** Returns the question before an action that stops work, or undefined when nothing would be lost. */
export function leaveQuestion(
  lang: Lang,
  action: LeaveAction,
  all: LeaveWork,
  options: { readonly scope: 'window' | 'app'; readonly installOnQuit: boolean },
): LeaveQuestion | undefined {
  // The editor gets its unsaved text back when the page loads again. A page that records can itself refuse to leave.
  const work = action === 'reload' || action === 'history' ? { ...all, records: false, unsaved: [] } : all
  if (!mayLose(work)) return undefined
  const { what } = running(work)
  const detail: string[] = []
  if (runs(work)) detail.push(t(lang, `leave.${action}`, { what: t(lang, `leave.what${what}`) }), t(lang, 'leave.kept'))
  if (work.records) detail.push(t(lang, 'leave.recording'))
  if (work.unsaved.length > 0) detail.push(t(lang, 'leave.unsaved'))
  if (action === 'update' && options.installOnQuit) detail.push(t(lang, 'leave.updateLater'))
  return {
    message: titleOf(lang, work, options.scope),
    detail: detail.join(' '),
    yes: t(lang, `leave.${action}Yes`),
    no: t(lang, 'common.cancel'),
  }
}

interface CloseState {
  /** True when the application quits or the window was told to close in any case. */
  readonly allowClose: boolean
  readonly minimizeOnClose: boolean
  readonly hideOnClose: boolean
}

/** Returns what a window's close button does. Minimising only replaces hiding, never closing. */
export function closeAction(state: CloseState): 'close' | 'minimize' | 'hide' | 'ask' {
  if (state.allowClose) return 'close'
  if (!state.hideOnClose) return 'ask'
  return state.minimizeOnClose ? 'minimize' : 'hide'
}

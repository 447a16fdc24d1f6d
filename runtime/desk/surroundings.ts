import { addToDesk, deskChanged } from '../desk-host.ts'
import type { DeskAct, DeskInput, DeskMenu, DeskNotice, DeskQuestion, DeskState, DeskTray } from './model.ts'

/** The menus, dialogs, notices and tray icons that the system shows, and the features that it refuses. */

interface Shown {
  menus: DeskMenu
  questions: DeskQuestion
  notices: DeskNotice
  trays: DeskTray
}

/**
 * The features that this system refuses: `tray`, `notifications`, `trash`, `keychain`, or a global shortcut that
 * another program uses. Tests can change it at any time, so it is read at each call.
 */
export const refused = new Set((process.env.ELECTRON_RUNTIME_REFUSES ?? '').split(',').filter((name) => name !== ''))

interface Entry<Kind extends keyof Shown> {
  item: Shown[Kind]
  done(act: DeskAct): void
}

const shown: { [Kind in keyof Shown]: Map<number, Entry<Kind>> } = {
  menus: new Map(),
  questions: new Map(),
  notices: new Map(),
  trays: new Map(),
}
let lastId = 0

export function newId(): number {
  lastId += 1
  return lastId
}

/** Shows an item until the returned function is called. `done` receives the person's actions on it. */
export function show<Kind extends keyof Shown>(
  kind: Kind,
  item: Shown[Kind],
  done: (act: DeskAct) => void,
): () => void {
  shown[kind].set(item.id, { item, done })
  deskChanged()
  return () => {
    if (shown[kind].delete(item.id)) deskChanged()
  }
}

function items<Kind extends keyof Shown>(kind: Kind): Shown[Kind][] {
  return [...shown[kind].values()].map((entry) => entry.item)
}

function entryOf(act: DeskAct): { done(act: DeskAct): void } | undefined {
  if (act.act === 'choose') return shown.menus.get(act.menu)
  if (act.act === 'answer') return shown.questions.get(act.question)
  if (act.act === 'notice') return shown.notices.get(act.notice)
  return act.act === 'tray' ? shown.trays.get(act.tray) : undefined
}

/** Returns true when an open dialog blocks the window that the input is for. */
export function isShut(state: DeskState, input: DeskInput): boolean {
  if (input.input === 'leave') return false
  const target = 'window' in input ? input.window : state.windows.find((window) => window.focused)?.id
  return target !== undefined && state.questions.some((question) => question.window === target)
}

addToDesk({
  state: () => ({
    menus: items('menus'),
    questions: items('questions'),
    notices: items('notices'),
    trays: items('trays'),
  }),
  act: (act) => entryOf(act)?.done(act),
})

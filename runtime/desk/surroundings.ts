import type { DeskAct, DeskMenu, DeskNotice, DeskQuestion, DeskTray } from './model.ts'

/**
 * What the system shows beside the application's windows, and what it allows.
 * `dialog`, `menu`, `tray` and `notification` put things here; `deskHost` shows them and hands back what was done.
 */

interface Shown {
  menus: DeskMenu
  questions: DeskQuestion
  notices: DeskNotice
  trays: DeskTray
}

/** Set from outside, read at each call: what a system may refuse, and whether there is a network. */
export const system = {
  online: true,
  tray: true,
  notifications: true,
  /** Shortcuts that another program holds, as they are written when they are registered. */
  takenShortcuts: new Set<string>(),
}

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
const listeners = new Set<() => void>()
let lastId = 0

export function newId(): number {
  lastId += 1
  return lastId
}

function changed(): void {
  for (const listener of listeners) listener()
}

/** Shows something until the returned function is called; `done` hears what the person did with it. */
export function show<Kind extends keyof Shown>(
  kind: Kind,
  item: Shown[Kind],
  done: (act: DeskAct) => void,
): () => void {
  shown[kind].set(item.id, { item, done })
  changed()
  return () => {
    if (shown[kind].delete(item.id)) changed()
  }
}

function items<Kind extends keyof Shown>(kind: Kind): Shown[Kind][] {
  return [...shown[kind].values()].map((entry) => entry.item)
}

export const surroundings = {
  state() {
    return { menus: items('menus'), questions: items('questions'), notices: items('notices'), trays: items('trays') }
  },
  onChange(listener: () => void): () => void {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  /** False for what concerns windows. The application hears of it on a later turn, as from a system. */
  act(act: DeskAct): boolean {
    let entry: { done(act: DeskAct): void } | undefined
    if (act.act === 'choose') entry = shown.menus.get(act.menu)
    else if (act.act === 'answer') entry = shown.questions.get(act.question)
    else if (act.act === 'notice') entry = shown.notices.get(act.notice)
    else if (act.act === 'tray') entry = shown.trays.get(act.tray)
    else return false
    if (entry) setImmediate(entry.done, act)
    return true
  },
}

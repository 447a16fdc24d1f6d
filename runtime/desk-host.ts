import type { DeskAct, DeskHost, DeskState } from './desk/model.ts'

/** One kind of items on the desk (windows, menus, questions, notices or tray icons), which its own module manages. */
export interface DeskFamily {
  /** Returns the family's part of the state. Called again after each change. */
  state(): Partial<DeskState>
  /** Receives every action. Carries out those on its own items and ignores the others. */
  act?(act: DeskAct): void
}

/** The functions of the desk that need the windows' pages. */
export type DeskPages = Pick<DeskHost, 'watch' | 'input' | 'evaluate' | 'onCopy'>

const families = new Set<DeskFamily>()
const listeners = new Set<() => void>()
let pages: DeskPages | undefined
let announced = false
/** The open pages of the desk in which the person has acted. The last used one is at the end. */
const openers = new Set<(address: string) => void>()

/** Adds a family to the desk until the process ends. */
export function addToDesk(family: DeskFamily): void {
  families.add(family)
  deskChanged()
}

/** Notifies the desk that the state has changed. Many calls in one turn of the event loop cause one notification. */
export function deskChanged(): void {
  if (announced) return
  announced = true
  setImmediate(() => {
    announced = false
    for (const listener of [...listeners]) listener()
  })
}

/** Returns true while a person or a test watches the desk. */
export function isWatched(): boolean {
  return listeners.size > 0
}

/** Opens an address in the browser that shows the desk. Returns false if the person has not used the desk in one. */
export function openBeside(address: string): boolean {
  const open = [...openers].at(-1)
  open?.(address)
  return open !== undefined
}

/** Sets the functions that need the windows' pages. Called once. */
export function servePages(served: DeskPages): void {
  pages = served
}

function servedPages(): DeskPages {
  if (!pages) throw new Error('No window has been made yet')
  return pages
}

/** The desk's only access to the application. Everything that a person or a test sees and does goes through it. */
export const deskHost: DeskHost = {
  state() {
    const state: DeskState = {
      size: { width: 1440, height: 900 },
      displays: [],
      windows: [],
      menus: [],
      questions: [],
      notices: [],
      trays: [],
    }
    for (const family of families) Object.assign(state, family.state())
    return state
  },
  onChange(listener) {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
  onOpen(listener) {
    openers.delete(listener)
    openers.add(listener)
    return () => openers.delete(listener)
  },
  watch: (contents, listener) => servedPages().watch(contents, listener),
  onCopy: (listener) => servedPages().onCopy(listener),
  act(act) {
    // Actions come from the event loop, like every event of a system, because the application may be in the middle of a
    // call.
    setImmediate(() => {
      for (const family of families) family.act?.(act)
    })
  },
  input: async (input) => servedPages().input(input),
  evaluate: async (contents, expression) => servedPages().evaluate(contents, expression),
}

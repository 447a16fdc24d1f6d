import type { DeskAct, DeskHost, DeskState } from './desk/model.ts'

/** One family of things on the desk (windows, menus, questions, notices, trays). Its owner keeps them. */
export interface DeskFamily {
  /** Its lists of the state, read anew after each change. */
  state(): Partial<DeskState>
  /** Receives every act; it obeys those on its own things and ignores the others. */
  act?(act: DeskAct): void
}

/** What the windows' pages do for the desk. */
export type DeskPages = Pick<DeskHost, 'watch' | 'input' | 'evaluate' | 'onCopy'>

const families = new Set<DeskFamily>()
const listeners = new Set<() => void>()
let pages: DeskPages | undefined
let announced = false
/** The pages of the desk that the person has used, the last one last. */
const openers = new Set<(address: string) => void>()

/** Puts a family on the desk, for as long as the process runs. */
export function addToDesk(family: DeskFamily): void {
  families.add(family)
  deskChanged()
}

/** Tells the desk to read the state again. Cheap: many calls in one turn of the event loop are one change. */
export function deskChanged(): void {
  if (announced) return
  announced = true
  setImmediate(() => {
    announced = false
    for (const listener of [...listeners]) listener()
  })
}

/** Whether anybody sees the desk now. */
export function isWatched(): boolean {
  return listeners.size > 0
}

/** Opens an address in the browser that shows the desk. Returns false if the person has not used the desk in one. */
export function openBeside(address: string): boolean {
  const open = [...openers].at(-1)
  open?.(address)
  return open !== undefined
}

/** Called once by the owner of the pages. */
export function servePages(served: DeskPages): void {
  pages = served
}

function servedPages(): DeskPages {
  if (!pages) throw new Error('No window has been made yet')
  return pages
}

/** The desk's one way to the application: all that a person or a test sees and does passes here. */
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
    // From the event loop, as every event of the system: the application may be in the middle of a call.
    setImmediate(() => {
      for (const family of families) family.act?.(act)
    })
  },
  input: async (input) => servedPages().input(input),
  evaluate: async (contents, expression) => servedPages().evaluate(contents, expression),
}

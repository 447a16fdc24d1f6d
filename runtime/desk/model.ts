/**
 * The state of the desk, and what a person can do there. The runtime owns the state and carries out the actions
 * (`DeskHost`). The desk's page draws it, and tests read it and act through it.
 * All places are in CSS pixels: windows relative to the desk, contents to their window, views to the content.
 */

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export interface DeskView {
  /** The id of the view's web contents. */
  contents: number
  bounds: Rect
  visible: boolean
  radius: number
  transparent: boolean
}

export interface DeskWindow {
  id: number
  title: string
  /** Includes the frame, if the desk draws one. */
  bounds: Rect
  content: Rect
  visible: boolean
  state: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
  focused: boolean
  onTop: boolean
  /** With `none`, the desk draws no frame. With `buttons`, it draws only the window's buttons, over the content. */
  frame: 'system' | 'buttons' | 'none'
  buttons?: { color: string; symbolColor: string; height: number }
  background: string
  /** The content of another program's window, as a `data:` address. */
  picture?: string
  /** True when the panel doesn't list the window. */
  unlisted?: boolean
  /** The progress from 0 to 1, which the panel shows under the window's name. */
  progress?: number
  parent?: number
  resizable: boolean
  /** From bottom to top. */
  views: DeskView[]
}

export interface DeskMenuItem {
  id: number
  kind: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  label: string
  accelerator?: string
  enabled: boolean
  checked: boolean
  /** True for an entry that pastes. The desk then pastes what the person copied last, even in another program. */
  pastes?: boolean
  items?: DeskMenuItem[]
}

/** An open menu that waits for a choice. */
export interface DeskMenu {
  id: number
  window?: number
  x: number
  y: number
  items: DeskMenuItem[]
}

/** A dialog of the system that waits for an answer. */
export interface DeskQuestion {
  id: number
  kind: 'message' | 'error' | 'open' | 'save'
  /** The window that is blocked until the answer. */
  window?: number
  type?: string
  title: string
  message: string
  detail: string
  buttons: string[]
  defaultButton: number
  cancelButton: number
  checkbox?: { label: string; checked: boolean }
  /** This field and the following ones are only for `open` and `save`. */
  path?: string
  folders?: boolean
  several?: boolean
  hidden?: boolean
  /** The kinds of files to choose from, each with its extensions. `*` stands for all files. */
  filters?: { name: string; extensions: string[] }[]
}

export interface DeskNotice {
  id: number
  title: string
  body: string
  actions: string[]
}

export interface DeskTray {
  id: number
  tooltip: string
  /** The picture as a `data:` address. */
  image?: string
}

export interface DeskState {
  size: { width: number; height: number }
  /** From left to right. */
  displays: Rect[]
  /** From bottom to top. */
  windows: DeskWindow[]
  menus: DeskMenu[]
  questions: DeskQuestion[]
  notices: DeskNotice[]
  trays: DeskTray[]
  /** The CSS cursor that the page under the pointer requests. */
  cursor?: string
}

export type DeskAct =
  /** Reports whether the person's system uses dark colours. */
  | { act: 'colours'; dark: boolean }
  | { act: 'activate' | 'close' | 'minimize' | 'maximize' | 'restore'; window: number }
  | { act: 'place'; window: number; bounds: Rect }
  | { act: 'choose'; menu: number; item?: number }
  | { act: 'answer'; question: number; button?: number; checked?: boolean; paths?: string[] }
  | { act: 'notice'; notice: number; action: 'click' | 'close' | number }
  /** Opens files that the person dropped on the application's icon. */
  | { act: 'open'; files: string[] }
  | { act: 'tray'; tray: number; action: 'click' | 'double-click' | 'menu' }
  /** Reports the position of the pointer outside the windows' contents. */
  | { act: 'point'; x: number; y: number }
  /** Sets the size of the screen to the room that the person has for it. */
  | { act: 'screen'; width: number; height: number }

export interface Modifiers {
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
}

/**
 * An input of the person, at a place in a window's content. The runtime finds the view, the focus and the drag regions.
 * From a press to its release, places are relative to the window's position at the press. Otherwise a window that its
 * own page drags would run away from the pointer.
 */
export type DeskInput =
  | ({
      input: 'press' | 'release' | 'move'
      window: number
      x: number
      y: number
      button: 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward'
      buttons: number
      clicks: number
    } & Modifiers)
  /** The pointer has left all pages. */
  | { input: 'leave' }
  | ({ input: 'wheel'; window: number; x: number; y: number; deltaX: number; deltaY: number } & Modifiers)
  /** Keys go to the focused view of the focused window. `text` is what the key types, if anything. */
  | ({ input: 'key-down' | 'key-up'; key: string; code: string; text?: string; repeat: boolean } & Modifiers)
  | { input: 'compose'; text: string; from: number; to: number }
  | { input: 'insert'; text: string }
  /** Files that the person drags over a window, until they drop them or leave it. */
  | { input: 'hover' | 'hover-end'; window: number; x: number; y: number }
  | { input: 'drop'; window: number; x: number; y: number; files: string[] }
  /** A paste of data or files that the person copied in another program, and the key that they pressed for it. */
  | ({ input: 'paste'; copied: Copied; files?: string[]; key: string; code: string } & Modifiers)

/** Copied data in base64, by its type. */
export type Copied = Record<string, string>

export interface DeskPicture {
  contents: number
  type: 'image/jpeg' | 'image/png'
  data: Buffer
}

/** The runtime's functions for the desk. */
export interface DeskHost {
  state(): DeskState
  /** Called after every change of the state, at most once in a turn of the event loop. */
  onChange(listener: () => void): () => void
  /** Sends pictures of a view until the returned function is called. */
  watch(contents: number, listener: (picture: DeskPicture) => void): () => void
  /** Called with the data that is copied in the application. */
  onCopy(listener: (copied: Copied) => void): () => void
  act(act: DeskAct): void
  /** Called when the person acts in a page. External links then open there, until the person acts in another one. */
  onOpen(listener: (address: string) => void): () => void
  /** Resolves when the page has received the input. Inputs keep their order. */
  input(input: DeskInput): Promise<void>
  /** Evaluates an expression in the page's isolated world, for tests. The result is plain data. */
  evaluate(contents: number, expression: string): Promise<unknown>
}

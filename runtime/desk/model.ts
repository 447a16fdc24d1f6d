/**
 * What stands on the desk and what a person can do there.
 * The runtime keeps it and obeys it (`DeskHost`); the desk's page draws it; tests read it and act through it.
 * Every place is in CSS pixels: windows on the desk, their content in the window, views in the content.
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
  /** With the frame that the desk draws, if it draws one. */
  bounds: Rect
  content: Rect
  visible: boolean
  state: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
  focused: boolean
  onTop: boolean
  /** `none`: the application draws everything; `buttons`: the desk draws only the window's buttons, over the content. */
  frame: 'system' | 'buttons' | 'none'
  buttons?: { color: string; symbolColor: string; height: number }
  background: string
  /** All that a window of another program shows, as an address that holds it. */
  picture?: string
  /** Not in the panel. */
  unlisted?: boolean
  /** From 0 to 1, under its name in the panel. */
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
  /** It pastes what the person copied last, wherever that was. */
  pastes?: boolean
  items?: DeskMenuItem[]
}

/** A menu that is open and waits for a choice. */
export interface DeskMenu {
  id: number
  window?: number
  x: number
  y: number
  items: DeskMenuItem[]
}

/** A box of the system that waits for its answer. */
export interface DeskQuestion {
  id: number
  kind: 'message' | 'error' | 'open' | 'save'
  /** Blocked until the answer. */
  window?: number
  type?: string
  title: string
  message: string
  detail: string
  buttons: string[]
  defaultButton: number
  cancelButton: number
  checkbox?: { label: string; checked: boolean }
  /** For `open` and `save`. */
  path?: string
  folders?: boolean
  several?: boolean
  hidden?: boolean
  /** Kinds of files, each by what their names end with; `*` stands for all. */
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
  /** An address that holds the picture itself. */
  image?: string
}

export interface DeskState {
  size: { width: number; height: number }
  /** From left to right, each at its place. */
  displays: Rect[]
  /** From bottom to top. */
  windows: DeskWindow[]
  menus: DeskMenu[]
  questions: DeskQuestion[]
  notices: DeskNotice[]
  trays: DeskTray[]
  /** What the page under the pointer asks for, in CSS. */
  cursor?: string
}

export type DeskAct =
  /** The person's system is dark, or light. */
  | { act: 'colours'; dark: boolean }
  | { act: 'activate' | 'close' | 'minimize' | 'maximize' | 'restore'; window: number }
  | { act: 'place'; window: number; bounds: Rect }
  | { act: 'choose'; menu: number; item?: number }
  | { act: 'answer'; question: number; button?: number; checked?: boolean; paths?: string[] }
  | { act: 'notice'; notice: number; action: 'click' | 'close' | number }
  /** Files dropped on the application's icon. */
  | { act: 'open'; files: string[] }
  | { act: 'tray'; tray: number; action: 'click' | 'double-click' | 'menu' }
  /** Where the pointer is while it is on no window's content. */
  | { act: 'point'; x: number; y: number }
  /** The person has that much room for their screen now. */
  | { act: 'screen'; width: number; height: number }

export interface Modifiers {
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
}

/**
 * What a hand does, at a place in a window's content. The runtime finds the view, the focus and the drag regions.
 * From a press to its release, places count from where the window stood at the press, so that a window that is
 * dragged by its own page does not run away from the pointer.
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
  /** The pointer stands on no page any more. */
  | { input: 'leave' }
  | ({ input: 'wheel'; window: number; x: number; y: number; deltaX: number; deltaY: number } & Modifiers)
  /** Keys go to the focused view of the focused window. `text` is what the key types, if it types. */
  | ({ input: 'key-down' | 'key-up'; key: string; code: string; text?: string; repeat: boolean } & Modifiers)
  | { input: 'compose'; text: string; from: number; to: number }
  | { input: 'insert'; text: string }
  /** Files that are held over a window, until they are dropped or taken away. */
  | { input: 'hover' | 'hover-end'; window: number; x: number; y: number }
  | { input: 'drop'; window: number; x: number; y: number; files: string[] }
  /** What the person copied elsewhere, by type and in base64 or as files, and the key with which they paste it here. */
  | ({ input: 'paste'; copied: Copied; files?: string[]; key: string; code: string } & Modifiers)

/** What was copied, by its types: the data in base64. */
export type Copied = Record<string, string>

export interface DeskPicture {
  contents: number
  type: 'image/jpeg' | 'image/png'
  data: Buffer
}

/** The runtime's side. */
export interface DeskHost {
  state(): DeskState
  /** Called after every change of the state, at most once in a turn of the event loop. */
  onChange(listener: () => void): () => void
  /** Pictures of a view flow only while somebody watches it. */
  watch(contents: number, listener: (picture: DeskPicture) => void): () => void
  /** Called with what somebody copies in the application. */
  onCopy(listener: (copied: Copied) => void): () => void
  act(act: DeskAct): void
  /** The person acts here: addresses that leave the application open beside this page, until another one is used. */
  onOpen(listener: (address: string) => void): () => void
  /** Resolves once the page has been handed the input; inputs keep their order. */
  input(input: DeskInput): Promise<void>
  /** Runs in the page's isolated world, for tests that look for something: the result is plain data. */
  evaluate(contents: number, expression: string): Promise<unknown>
}

import type { DeskAct, DeskInput } from './model.ts'

/** What the desk's page sends. Back come the state as text, and pictures: 4 bytes contents, 1 byte type, the picture. */
export type FromPage =
  | { act: DeskAct }
  | { input: DeskInput }
  /** Whether anybody looks at the page. */
  | { look: boolean }
  /** The last picture of these contents is on the page: the next one may come. */
  | { drawn: number }

export type Send = (message: FromPage) => void

/** The strip under the windows with what is open and the tray, in pixels. */
export const PANEL_HEIGHT = 40

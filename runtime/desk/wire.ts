import type { DeskAct, DeskInput } from './model.ts'

/**
 * The messages from the desk's page. The runtime sends back the state as text, and pictures as binary data: 4 bytes for
 * the id of the contents, 1 byte for the type, then the picture.
 */
export type FromPage =
  | { act: DeskAct }
  | { input: DeskInput }
  /** Reports whether the page is visible. */
  | { look: boolean }
  /** Reports that the last picture of these contents is drawn, so the next one can be sent. */
  | { drawn: number }

export type Send = (message: FromPage) => void

/** The height in pixels of the panel under the windows, which lists the open windows and the tray icons. */
export const PANEL_HEIGHT = 40

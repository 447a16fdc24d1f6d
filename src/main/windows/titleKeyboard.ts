import { type KeyAction, keyAction } from '../../shared/windows/keys.ts'
import type { MainWindowOperations } from './options.ts'
import { pageOf } from './windowState.ts'

const HAND_BACK_MS = 400

/** Gives the content of the window the keyboard that a click or a menu left in the title strip. */
export function handKeyboardBack(window: MainWindowOperations): void {
  if (pageOf(window.title)?.isFocused()) window.focusContent()
}

/**
 * The title strip never keeps the keyboard: who types there would type into nothing. Its keys act as they do in the page,
 * and then the content of the window has the keyboard again.
 */
export function keepKeyboardInContent(
  window: MainWindowOperations,
  devtools: boolean,
  run: (action: KeyAction) => void,
): void {
  const strip = window.title.webContents
  let timer: NodeJS.Timeout | undefined
  const handBack = () => handKeyboardBack(window)
  strip.on('focus', () => {
    clearTimeout(timer)
    timer = setTimeout(handBack, HAND_BACK_MS)
  })
  strip.on('input-event', (_event, { type }) => {
    // The page of the strip must first have the click.
    if (type === 'mouseUp') setImmediate(handBack)
  })
  strip.on('before-input-event', (event, press) => {
    // On macOS a key that is held back here would not reach the menu either.
    if (process.platform !== 'darwin' || !press.meta) event.preventDefault()
    if (press.type !== 'keyDown') return
    const action = keyAction(press, process.platform, devtools)
    window.focusContent()
    if (action) run(action)
  })
  strip.on('destroyed', () => clearTimeout(timer))
}

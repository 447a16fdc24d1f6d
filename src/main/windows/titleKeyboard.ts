import { type KeyAction, keyAction } from '../../shared/windows/keys.ts'
import type { MainWindow } from './mainWindow.ts'

const HAND_BACK_MS = 400

/**
 * The title strip never keeps the keyboard: who types there would type into nothing. Its keys act as they do in the page,
 * and then the content of the window has the keyboard again.
 */
export function keepKeyboardInContent(window: MainWindow, devtools: boolean, run: (action: KeyAction) => void): void {
  const strip = window.title.webContents
  let timer: NodeJS.Timeout | undefined
  const handBack = () => window.handKeyboardBack()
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

import { type KeyAction, keyAction } from '../../shared/windows/keys.ts'
import type { MainWindow } from './mainWindow.ts'

const HAND_BACK_MS = 400

/** Moves the focus from the title strip back to the window's content. Keys in the strip act as in the site's page. */
export function keepKeyboardInContent(window: MainWindow, devtools: boolean, run: (action: KeyAction) => void): void {
  const strip = window.title.webContents
  let timer: NodeJS.Timeout | undefined
  const handBack = () => window.handKeyboardBack()
  strip.on('focus', () => {
    clearTimeout(timer)
    timer = setTimeout(handBack, HAND_BACK_MS)
  })
  strip.on('input-event', (_event, { type }) => {
    // The strip's page must get the click first.
    if (type === 'mouseUp') setImmediate(handBack)
  })
  strip.on('before-input-event', (event, press) => {
    // On macOS a key that is blocked here would not reach the menu either.
    if (process.platform !== 'darwin' || !press.meta) event.preventDefault()
    if (press.type !== 'keyDown') return
    const action = keyAction(press, process.platform, devtools)
    window.focusContent()
    if (action) run(action)
  })
  strip.on('destroyed', () => clearTimeout(timer))
}

import { BaseWindow } from 'electron'

/** Hides all that is to be seen of the application, for a picture of the screen. The answer brings it back. */
export function hideAppWindows(): () => void {
  const hidden = BaseWindow.getAllWindows().filter(
    (window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized(),
  )
  for (const window of hidden) window.hide()
  return () => {
    const left = hidden.filter((window) => !window.isDestroyed())
    for (const window of left) window.showInactive()
    left[0]?.focus()
  }
}

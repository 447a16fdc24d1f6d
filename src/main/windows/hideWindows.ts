import { BaseWindow } from 'electron'

/** Hidden only until the picture is taken. */
const aside = new WeakSet<BaseWindow>()

/** Whether the window is out of the way of a picture: to the person it is still there. */
export function isAside(window: BaseWindow): boolean {
  return aside.has(window)
}

/** Hides all that is to be seen of the application, for a picture of the screen. The answer brings it back. */
export function hideAppWindows(): () => void {
  const hidden = BaseWindow.getAllWindows().filter(
    (window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized(),
  )
  const inFront = hidden.find((window) => window.isFocused())
  for (const window of hidden) {
    aside.add(window)
    window.hide()
  }
  return () => {
    const left = hidden.filter((window) => !window.isDestroyed())
    for (const window of left) {
      window.showInactive()
      aside.delete(window)
    }
    // Whoever was typing goes on where they were.
    const next = inFront?.isDestroyed() === false ? inFront : left[0]
    next?.focus()
  }
}

import { BaseWindow } from 'electron'

/** The windows that are hidden only while a picture of the screen is taken. */
const aside = new WeakSet<BaseWindow>()

/** Whether the window is hidden only for a picture. For the person it is still open. */
export function isAside(window: BaseWindow): boolean {
  return aside.has(window)
}

/** Hides a window. If it is hidden for a picture at that moment, it is not shown again afterwards. */
export function hideForGood(window: BaseWindow): void {
  aside.delete(window)
  window.hide()
}

/** macOS shows a black screen in place of a hidden window that was in full screen. */
const mustStay = (window: BaseWindow) => process.platform === 'darwin' && window.isFullScreen()

/** Hides the application's windows for a picture of the screen. The returned function shows them again. */
export function hideAppWindows(): () => void {
  const hidden = BaseWindow.getAllWindows().filter(
    (window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized() && !mustStay(window),
  )
  const inFront = hidden.find((window) => window.isFocused())
  for (const window of hidden) {
    aside.add(window)
    window.hide()
  }
  return () => {
    const left = hidden.filter((window) => !window.isDestroyed() && aside.has(window))
    for (const window of left) {
      window.showInactive()
      aside.delete(window)
    }
    // Returns the focus to the window that the person was using.
    const next = left.find((window) => window === inFront) ?? left[0]
    next?.focus()
  }
}

/**
 * Runs in the page's own world before its first script. The browser takes every one of its pages for focused, for each
 * stands in a window of its own; here the page learns what is true on the desk. Self-contained: it runs as text.
 */
export function keepPresence(): (focused: boolean) => void {
  let focused = false
  let ours = false
  const { FocusEvent } = globalThis

  Object.defineProperty(Document.prototype, 'hasFocus', {
    value: function hasFocus() {
      return focused
    },
    configurable: true,
    writable: true,
  })

  // The window's own events are always ours. Those of elements are true as long as the page has the keyboard.
  for (const name of ['focus', 'blur', 'focusin', 'focusout']) {
    addEventListener(
      name,
      (event) => {
        if (!ours && (event.target === window || !focused)) event.stopImmediatePropagation()
      },
      { capture: true },
    )
  }

  return (on) => {
    if (on === focused) return
    focused = on
    const element = document.activeElement
    const active = element && element !== document.body && !(element instanceof HTMLIFrameElement) ? element : undefined
    ours = true
    if (on) dispatchEvent(new FocusEvent('focus'))
    active?.dispatchEvent(new FocusEvent(on ? 'focus' : 'blur'))
    active?.dispatchEvent(new FocusEvent(on ? 'focusin' : 'focusout', { bubbles: true }))
    if (!on) dispatchEvent(new FocusEvent('blur'))
    ours = false
  }
}

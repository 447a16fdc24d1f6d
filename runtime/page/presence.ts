/**
 * Runs in the page's own world before its first script. The browser takes every one of its pages for focused, for each
 * stands in a window of its own; here the page learns what is true on the desk. Self-contained: it runs as text.
 */
export function keepPresence(): (focused: boolean) => void {
  const { FocusEvent } = globalThis
  let focused = false
  /** The element that was last told that it has the keyboard. */
  let told: EventTarget | null = null
  let stops = false

  Object.defineProperty(Document.prototype, 'hasFocus', {
    value: function hasFocus() {
      return focused
    },
    configurable: true,
    writable: true,
  })

  /** The browser also tells elements when it shows or hides a page: only what changes something on the desk may pass. */
  function hear(event: Event): void {
    // The page's own events, and those below.
    if (!event.isTrusted) return
    const { target, type } = event
    if (target === window) stops = true
    else if (type === 'focus') {
      stops = !focused || told === target
      if (!stops) told = target
    } else if (type === 'blur') {
      stops = told !== target
      if (!stops) told = null
    }
    if (stops) event.stopImmediatePropagation()
  }
  // `focusin` follows `focus` and `focusout` follows `blur`, and each shares its fate.
  for (const name of ['focus', 'blur', 'focusin', 'focusout']) addEventListener(name, hear, { capture: true })

  return (on) => {
    if (on === focused) return
    focused = on
    if (on) {
      // The page may give the keyboard to another element now. The browser itself tells that one.
      dispatchEvent(new FocusEvent('focus'))
      const { activeElement, body } = document
      const element = activeElement !== body && !(activeElement instanceof HTMLIFrameElement) ? activeElement : null
      if (element === told) return
      told = element
    }
    told?.dispatchEvent(new FocusEvent(on ? 'focus' : 'blur'))
    told?.dispatchEvent(new FocusEvent(on ? 'focusin' : 'focusout', { bubbles: true }))
    if (!on) {
      told = null
      dispatchEvent(new FocusEvent('blur'))
    }
  }
}

/**
 * Gives the page its real focus state on the desk. The browser treats every page as focused, because each has a window
 * of its own. Runs in the page's own world before its first script. It runs as text, so it can use nothing from
 * outside.
 */
export function keepPresence(): (focused: boolean) => void {
  const { FocusEvent } = globalThis
  let focused = false
  /** The element that last received `focus` and no `blur` since. */
  let told: EventTarget | null = null
  let stops = false

  Object.defineProperty(Document.prototype, 'hasFocus', {
    value: function hasFocus() {
      return focused
    },
    configurable: true,
    writable: true,
  })

  /** Stops the browser's focus events that don't match the desk. It also sends them when it shows or hides a page. */
  function hear(event: Event): void {
    // Events that scripts dispatch may pass: the page's own, and those that are dispatched below.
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
  // `focusin` follows `focus`, and `focusout` follows `blur`. Each is stopped if the event before it was.
  for (const name of ['focus', 'blur', 'focusin', 'focusout']) addEventListener(name, hear, { capture: true })

  return (on) => {
    if (on === focused) return
    focused = on
    if (on) {
      // A listener of the page may focus another element now. The browser itself notifies that element.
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

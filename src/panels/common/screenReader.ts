let isOn = false
const listeners = new Set<(on: boolean) => void>()

/** Calls back at once, and whenever the person starts or ends a screen reader. The answer ends it. */
export function onScreenReader(listener: (on: boolean) => void): () => void {
  listeners.add(listener)
  listener(isOn)
  return () => listeners.delete(listener)
}

export function setScreenReader(on: boolean): void {
  isOn = on
  for (const listener of listeners) listener(on)
}

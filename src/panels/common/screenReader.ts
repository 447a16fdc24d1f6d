let isOn = false
const listeners = new Set<(on: boolean) => void>()

/** Calls the listener now and whenever a screen reader starts or ends. Returns a function that removes the listener. */
export function onScreenReader(listener: (on: boolean) => void): () => void {
  listeners.add(listener)
  listener(isOn)
  return () => listeners.delete(listener)
}

export function setScreenReader(on: boolean): void {
  isOn = on
  for (const listener of listeners) listener(on)
}

import type { GlobalShortcut } from 'electron'
import { refused } from './desk/surroundings.ts'

const held = new Map<string, () => void>()

/** Returns the same text for every spelling of a key combination. */
function normalize(accelerator: string): string {
  const keys = accelerator.toLowerCase().split('+')
  const names = keys.map((key) => (/^(commandorcontrol|cmdorctrl|control)$/.test(key) ? 'ctrl' : key))
  return names.sort().join('+')
}

const isTaken = (accelerator: string) => [...refused].map(normalize).includes(normalize(accelerator))

export const globalShortcut = {
  /** Returns false when the application or another program already uses the combination. */
  register(accelerator, callback) {
    if (held.has(normalize(accelerator)) || isTaken(accelerator)) return false
    held.set(normalize(accelerator), callback)
    return true
  },
  unregister(accelerator) {
    held.delete(normalize(accelerator))
  },
  unregisterAll() {
    held.clear()
  },
  isRegistered: (accelerator) => held.has(normalize(accelerator)),
} satisfies Partial<GlobalShortcut>

/** Presses a shortcut, as the person does anywhere on the system. Returns true if the application registered it. */
export function pressGlobalShortcut(accelerator: string): boolean {
  const callback = held.get(normalize(accelerator))
  if (callback) setImmediate(callback)
  return callback !== undefined
}

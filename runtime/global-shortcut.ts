import type { GlobalShortcut } from 'electron'
import { refused } from './desk/surroundings.ts'

const held = new Map<string, () => void>()

/** One spelling for each combination, whatever the order and the names of its keys. */
function normalize(accelerator: string): string {
  const keys = accelerator.toLowerCase().split('+')
  const names = keys.map((key) => (/^(commandorcontrol|cmdorctrl|control)$/.test(key) ? 'ctrl' : key))
  return names.sort().join('+')
}

const isTaken = (accelerator: string) => [...refused].map(normalize).includes(normalize(accelerator))

export const globalShortcut = {
  /** False when the application or another program already holds it. */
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

/** The person presses it somewhere on the system. Tells whether the application holds it. */
export function pressGlobalShortcut(accelerator: string): boolean {
  const callback = held.get(normalize(accelerator))
  if (callback) setImmediate(callback)
  return callback !== undefined
}

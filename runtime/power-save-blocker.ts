const started = new Set<number>()
let lastId = 0

/** Keeps the computer from sleeping. This one never sleeps by itself, so only who asked is known. */
export const powerSaveBlocker = {
  start(_kind: 'prevent-app-suspension' | 'prevent-display-sleep'): number {
    lastId += 1
    started.add(lastId)
    return lastId
  },
  stop: (id: number): boolean => started.delete(id),
  isStarted: (id: number): boolean => started.has(id),
}

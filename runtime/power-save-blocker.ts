const started = new Set<number>()
let lastId = 0

/** Keeps the computer awake. This system never sleeps by itself, so only the ids are stored. */
export const powerSaveBlocker = {
  start(_kind: 'prevent-app-suspension' | 'prevent-display-sleep'): number {
    lastId += 1
    started.add(lastId)
    return lastId
  },
  stop: (id: number): boolean => started.delete(id),
  isStarted: (id: number): boolean => started.has(id),
}

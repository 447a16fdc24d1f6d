/** Has something done once at a time for each key: whoever asks meanwhile gets the outcome of what already runs. */
export function joinRun<Key, Outcome>(
  running: Map<Key, Promise<Outcome>>,
  key: Key,
  run: () => Promise<Outcome>,
): Promise<Outcome> {
  const outcome = running.get(key) ?? Promise.try(run).finally(() => running.delete(key))
  running.set(key, outcome)
  return outcome
}

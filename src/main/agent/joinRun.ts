/** Calls `run`, unless a call for the same key is in flight. In that case it returns the result of that call. */
export function joinRun<Key, Outcome>(
  running: Map<Key, Promise<Outcome>>,
  key: Key,
  run: () => Promise<Outcome>,
): Promise<Outcome> {
  const outcome = running.get(key) ?? Promise.try(run).finally(() => running.delete(key))
  running.set(key, outcome)
  return outcome
}

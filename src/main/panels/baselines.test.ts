/*
 * Runs two overlapping snapshots of a real temporary folder with delayed comparisons, and checks
 * that neither undoes what the other established. Each case takes a first snapshot, records one
 * kept and one saved file around the start of the older snapshot, then reads both files back and
 * expects nothing credited to the agent.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { findGit } from '../core/git.ts'
import { newFolder } from '../core/testFolder.ts'
import { Baselines } from './baselines.ts'
import { ShadowRepo } from './shadowRepo.ts'

/** A repository in which the comparisons of snapshots take this long, one after the other. */
class SlowRepo extends ShadowRepo {
  slowness: number[] = []

  override async changedBetween(older: string, newer: string): Promise<string[]> {
    // Each comparison takes the next delay in call order; once the list is empty, there is no
    // delay.
    const slowness = this.slowness.shift() ?? 0
    const changed = await super.changedBetween(older, newer)
    await wait(slowness)
    return changed
  }
}

for (const [name, slowness] of [
  ['older', [1500, 0]],
  ['newer', [500, 1500]],
] as const) {
  test(`what the person saved and kept lasts while two snapshots are compared, the ${name} one slowly`, async () => {
    const folder = newFolder('baselines')
    const write = (path: string, content: string) => writeFileSync(join(folder, path), content)
    write('kept.txt', 'old')
    write('saved.txt', 'old')
    const repo = new SlowRepo(folder, { git: () => findGit(), shadowRoot: newFolder('snapshots') })
    const agents: string[] = []
    const baselines = new Baselines(folder, repo, {
      paths: () => [],
      hasChanged: (path) => path === 'kept.txt',
      add: (files) => agents.push(...files.keys()),
    })
    await baselines.takeSnapshot()

    write('kept.txt', 'by the agent')
    // This entry counts as a report, so the comparison skips `kept.txt` although `hasChanged` is
    // true for it.
    baselines.learn('kept.txt', Buffer.from('by the agent'))
    baselines.watcherMissed()
    // `watcherMissed` makes the next snapshot compare, but also schedules a delayed one, which
    // `stop` prevents from joining the two below.
    baselines.stop()
    repo.slowness = [...slowness]
    const older = baselines.takeSnapshot()
    // Snapshots are taken one after the other, so the older one doesn't contain what follows.
    await repo.take()
    write('saved.txt', 'by the person')
    // This revision is higher than the one the older snapshot began with, so the entry outlasts
    // that snapshot and goes only with the newer one.
    baselines.changed('saved.txt')
    await Promise.all([older, baselines.takeSnapshot()])

    const known = await baselines.readLatest(['saved.txt', 'kept.txt'])
    const texts = [...known].map(([path, bytes]) => [path, bytes && Buffer.from(bytes).toString()])
    assert.deepEqual(Object.fromEntries(texts), { 'saved.txt': 'by the person', 'kept.txt': 'by the agent' })
    assert.deepEqual(agents, [], 'a change that the person kept is not the agent’s again')
  })
}

/*
 * Runs a table of command lines through both switch parsers and `runInstallerSwitches`, with fake
 * surroundings that record menu calls and stop an installation early.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { explorerMenuSetupAction, runInstallerSwitches, setupActionFromArgv } from './setupHelper.ts'

test('the installer asks for exactly one known thing, or for nothing that is done', async () => {
  const asked: boolean[] = []
  const surroundings = () => ({
    packaged: true,
    resourcesPath: '/nowhere',
    // An action that gets this far fails here, before it can install anything.
    get appPath(): string {
      // `setUp` reads this while destructuring its parameter, so it rejects before importing
      // `setupActions.ts`, and the caller returns 30.
      throw new Error('no platform')
    },
    // `push` returns the new length: the first call yields 11, passed through unchanged, and the
    // second rejects and becomes 30. So the row order matters.
    explorerMenu: async (on: boolean) => (asked.push(on) === 1 ? 11 : Promise.reject(new Error('no registry'))),
  })
  // Explorer switches count as 'invalid' actions but don't exit with 2, because
  // `runInstallerSwitches` handles them first.
  for (const [switches, action, explorer, code] of [
    [[], undefined, undefined, undefined],
    [['--hidden', 'kivoai://new'], undefined, undefined, undefined],
    [['--kivoai-setup=install-kivo-cli'], 'install-kivo-cli', undefined, 30],
    [['--kivoai-setup=upgrade-kivo-cli'], 'upgrade-kivo-cli', undefined, 30],
    [['--kivoai-setup=explorer-menu-on'], 'invalid', 'on', 11],
    [['--kivoai-setup=explorer-menu-off'], 'invalid', 'off', 30],
    [['--kivoai-setup='], 'invalid', undefined, 2],
    [['--kivoai-setup=INSTALL-KIVO-CLI'], 'invalid', undefined, 2],
    [['--kivoai-setup=install-kivo-cli', '--kivoai-setup=install-kivo-cli'], 'invalid', undefined, 2],
    [['--kivoai-setup=explorer-menu-on', '--kivoai-setup=install-kivo-cli'], 'invalid', undefined, 2],
  ] as const) {
    const argv = ['/opt/kivo/kivo', ...switches]
    const name = switches.join(' ') || 'no switch'
    assert.equal(setupActionFromArgv(argv), action, name)
    assert.equal(explorerMenuSetupAction(argv), explorer, name)
    assert.equal(await runInstallerSwitches(argv, surroundings), code, name)
  }
  // The row that combines explorer-menu-on with an installation must not add a call.
  assert.deepEqual(asked, [true, false])
})

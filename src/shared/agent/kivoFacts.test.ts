/*
 * Checks how the agent's printed output is turned into versions, account states, sign-in reasons
 * and messages for the person, and how its arguments and instructions path are built. Nothing is
 * started: each test passes literal text to a parser, often with colour codes, carriage returns or
 * unrelated lines around the part that counts. Older agents' prose and recent agents' JSON have
 * separate parsers that yield the same status shape.
 */
import assert from 'node:assert/strict'
import { posix } from 'node:path'
import { test } from 'node:test'
import {
  acpArgs,
  isMachineLine,
  isWorkspaceAccountRefusal,
  kivoPersonalInstructions,
  launcherMessage,
  loginReason,
  needsLogin,
  parseVersion,
  parseWhoami,
  parseWhoamiJson,
  versionAtLeast,
} from './kivoFacts.ts'

test('versions are compared by their numbers, a test version counts as its release', () => {
  // Missing places count as 0, so `1` is above 0.9.9 but below 1.0.1. A first part without a
  // leading digit, as in an empty text or `v1.0.0`, gives NaN and fails even against 0.0.0.
  for (const [version, min, expected] of [
    ['0.3.0', '0.3.0', true],
    ['0.2.10', '0.3.0', false],
    ['0.10.0', '0.9.9', true],
    ['1.2.3-rc.1', '1.2.3', true],
    ['0.6.7+build', '0.6.7', true],
    ['1', '0.9.9', true],
    ['1', '1.0.1', false],
    ['', '0.0.0', false],
    ['v1.0.0', '0.1.0', false],
  ] as const) {
    assert.equal(versionAtLeast(version, min), expected, `${version} >= ${min}`)
  }
})

test('the version is read from the line that names the program', () => {
  // The window title is removed before the search, so its 9.9.9 is never matched. The name is
  // case-sensitive and three numbers are required.
  for (const [output, version] of [
    ['Kivo CLI v0.6.7-beta.1\n', '0.6.7-beta.1'],
    ['\x1b[1mKivo CLI\x1b[0m  \x1b[32m0.2.9\x1b[0m (linux)\r\n', '0.2.9'],
    ['\x1b]0;Kivo CLI 9.9.9\x07Kivo CLI 1.0.0', '1.0.0'],
    ['kivo 0.6.7', null],
    ['Kivo CLI 0.6', null],
  ] as const) {
    assert.equal(parseVersion(output), version)
  }
})

test('the account is read from the words of an older agent', () => {
  const connected = 'Connecté · Marie@Exemple.FR · depuis hier'
  const ready = { state: 'ready', version: '1', email: 'marie@exemple.fr' }
  // Without a third piece, the plan also serves as the access, but only the access loses its
  // leading `✓`. Signed-out phrases are tested before the exit code and the connected line, so
  // they win even at exit code 0. `Connectée` fails because a space, a dot separator or the end
  // must follow `Connecté`.
  for (const [output, exitCode, status] of [
    [connected, 0, { ...ready, workspace: '', access: '' }],
    [`${connected}\nWorkspace · Atelier · ✓ Pro`, 0, { ...ready, workspace: 'Atelier · ✓ Pro', access: 'Pro' }],
    [
      `${connected}\nWorkspace · Atelier · Pro · ✓ accès complet · CLI`,
      0,
      { ...ready, workspace: 'Atelier · Pro', access: 'accès complet · CLI' },
    ],
    [connected, 1, { state: 'error' }],
    ['Connectée · marie@exemple.fr', 0, { state: 'error' }],
    [`${connected}\nKIVO_NEEDS_LOGIN expired`, 0, { state: 'signed-out', version: '1' }],
    ['non connecté.', 1, { state: 'signed-out', version: '1' }],
    ['Votre session est EXPIRÉE', 1, { state: 'signed-out', version: '1' }],
  ] as const) {
    assert.deepEqual(parseWhoami('1', exitCode, output), status, output)
  }
})

test('the account record of a recent agent counts field by field', () => {
  const read = (...lines: unknown[]) =>
    parseWhoamiJson('1', lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line))).join('\n'))
  const full = {
    signedIn: true,
    email: 'A@B.fr',
    userId: 'u_1',
    cliStatus: 'active',
    workspace: { name: 'Atelier', plan: 'Pro' },
  }
  const ready = { state: 'ready', version: '1', workspace: '', access: '' }
  // Lines are tried from the last one up: the broken JSON is skipped, then the full record is
  // found.
  assert.deepEqual(read('un mot', full, '{ cassé'), {
    ...ready,
    workspace: 'Atelier · Pro',
    access: 'active',
    email: 'a@b.fr',
    userId: 'u_1',
    cliStatus: 'active',
  })
  // Each invalid field is dropped by itself and the account stays ready: a space in the id, a
  // capital in the status, an email without a dot in its domain.
  assert.deepEqual(read({ signedIn: true, userId: 'u 1', cliStatus: 'Active', email: 'a@b', workspace: [] }), ready)
  // The line feed empties the name, and a plan without a name isn't shown either.
  assert.deepEqual(read({ signedIn: true, workspace: { name: 'a\nb', plan: 'Pro' } }), ready)
  // The last valid record wins over an earlier one.
  assert.deepEqual(read(full, { signedIn: false }), { state: 'signed-out', version: '1' })
  // The text `'true'` isn't a boolean, so this is no account record at all, rather than a
  // signed-out one.
  assert.equal(read({ signedIn: 'true' }), null)
  assert.equal(read('Connecté · a@b.fr'), null)
})

test('the request for a sign-in and its reason are found among other lines', () => {
  // The older phrases prove that a sign-in is needed but give no reason, hence null with true. A
  // word outside lower-case letters and underscores becomes `other`.
  for (const [stderr, reason, needed] of [
    ['KIVO_NEEDS_LOGIN', 'login_required', true],
    ['un mot\n\x1b[31mKIVO_NEEDS_LOGIN session_expired\x1b[0m\r\n', 'session_expired', true],
    ['KIVO_NEEDS_LOGIN Expired!', 'other', true],
    ['KIVO_NEEDS_LOGINS', null, false],
    ['lancez « Kivo Login »', null, true],
    ['session kivo ai expirée', null, true],
    ['autre chose', null, false],
  ] as const) {
    assert.equal(loginReason(stderr), reason, stderr)
    assert.equal(needsLogin(stderr), needed, stderr)
  }
  assert.equal(isMachineLine('  KIVO_LOGIN_URL https://a'), true)
  assert.equal(isMachineLine('KIVO_x'), false)
})

test('the person sees the last words of a failed agent, without traces and machine lines', () => {
  // Trace and machine lines go first, and the lone `✗` is dropped once its glyph is stripped. Five
  // lines remain, and only the last four are kept, so `un` is lost.
  const stderr = [
    'un',
    '✗ deux',
    '⚠️ ! trois',
    '    at run (file:///a.js:1:2)',
    '^^^^',
    'KIVO_NEEDS_LOGIN',
    '/a/node_modules/b',
    'main.ts:12',
    '✗',
    'quatre',
    '> cinq',
  ]
  assert.equal(launcherMessage(stderr.join('\n')), 'deux\ntrois\nquatre\ncinq')
  assert.equal(launcherMessage('x'.repeat(700)).length, 600)
  // Straight and curly apostrophes both match, as does `votres` without its accent.
  assert.equal(isWorkspaceAccountRefusal("Ce workspace N'est pas l’un des votres."), true)
  assert.equal(isWorkspaceAccountRefusal('Ce workspace est le vôtre.'), false)
})

test('protocol mode is asked with the options that apply', () => {
  // An empty workspace id is left out like a missing one.
  assert.deepEqual(acpArgs(''), ['acp', '--pin-folder'])
  assert.deepEqual(acpArgs('w1', true), ['acp', '--pin-folder', '--workspace', 'w1', '--allow-unrestricted'])
})

test('personal instructions lie where the agent looks for them', () => {
  // An empty `HOME` falls back to the system home, not to `USERPROFILE`, which counts only on
  // `win32`. `XDG_CONFIG_HOME` replaces the whole `.config` folder.
  for (const [env, platform, path] of [
    [{ HOME: '/h' }, 'linux', '/h/.config/kivo/AGENTS.md'],
    [{ HOME: '', USERPROFILE: '/u' }, 'linux', '/system/.config/kivo/AGENTS.md'],
    [{ HOME: '/h', USERPROFILE: '/u' }, 'win32', '/u/.config/kivo/AGENTS.md'],
    [{ HOME: '/h', XDG_CONFIG_HOME: '/x' }, 'linux', '/x/kivo/AGENTS.md'],
  ] as const) {
    // Passing `posix.join` keeps forward slashes in every row, whatever system runs the test.
    assert.equal(kivoPersonalInstructions(env, platform, '/system', posix.join), path)
  }
})

/*
 * Checks signing in, signing out and reading the account, mostly by running the development agent
 * as a real process and playing the browser's part with `fetch`. The tests share one temporary
 * data folder, named in the environment before any agent starts. An account stored by one test is
 * therefore visible to the next, and the status test deletes it first. Where timing matters, a
 * stub replaces the sign-in.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { AgentAccount, type AgentAccountDeps } from './account.ts'
import { canPinFolder, type LauncherCommand, readKivoStatus, readKivoVersion } from './kivoLauncher.ts'
import { KivoLogin, type KivoLoginOutcome } from './kivoLogin.ts'

const AGENT = join(import.meta.dirname, '../../../dev/agent/kivo')
const home = mkdtempSync(join(tmpdir(), 'kivo-account-'))
process.env.KIVO_DATA_DIR = home
process.env.KIVOAI_SITE = 'http://localhost:4000'
after(() => rmSync(home, { recursive: true, force: true }))

function kivo(...words: string[]): LauncherCommand {
  // kivo('pieces') passes --with=signed-out and --with=pieces. With the first word the agent
  // reports nobody until an account is stored; without it, it reports a default one.
  return { file: AGENT, args: ['signed-out', ...words].map((word) => `--with=${word}`) }
}

/** Returns the processes that run with this test's data folder. */
function running(): string[] {
  return readdirSync('/proc').filter((pid) => {
    try {
      // A process can end between the listing and the read, or belong to another user. The read
      // then throws, and the process isn't counted.
      return /^\d+$/.test(pid) && pid !== String(process.pid) && readFileSync(`/proc/${pid}/environ`).includes(home)
    } catch {
      return false
    }
  })
}

/** Runs a sign-in in which `open` replaces the window that shows the page. */
function signIn(login: KivoLogin, cmd: LauncherCommand, open: (address: URL) => void): Promise<KivoLoginOutcome> {
  // The promise resolves with failed outcomes too, so the tests compare outcomes instead of
  // catching errors.
  return new Promise((done) => login.start(cmd, { onAuthorizeUrl: (address) => open(new URL(address)) }, done))
}

/** Redirects to the agent, as the site's sign-in page does at its end. */
function comeBack(address: URL, answer: Record<string, string>): Promise<Response> {
  const state = address.searchParams.get('state') ?? ''
  return fetch(`${address.searchParams.get('redirect_uri')}?${new URLSearchParams({ state, ...answer })}`)
}

function account(cmd: LauncherCommand | null, deps: Partial<AgentAccountDeps> = {}): AgentAccount {
  return new AgentAccount({
    findKivo: () => cmd,
    launcherInfo: async (found) => {
      const version = await readKivoVersion(found)
      // `status` turns a false `pinFolder` into `updateRequired: true`, as the table below expects
      // for 0.2.9.
      return { version, pinFolder: version !== null && (await canPinFolder(found, version)) }
    },
    agentSignIn: { run: async () => false },
    ...deps,
  })
}

test('the sign-in address is opened whole and once, and its page signs the agent in', async () => {
  const opened: URL[] = []
  const login = new KivoLogin()
  const outcome = await signIn(login, kivo('pieces'), (address) => {
    opened.push(address)
    assert.equal(login.running, true)
    // Not awaited: the result of the sign-in arrives through the outcome, not through this
    // response.
    void comeBack(address, { email: 'Marie@exemple.fr' })
  })
  assert.deepEqual(outcome, { ok: true, cancelled: false })
  assert.equal(login.running, false)
  assert.equal(opened.length, 1)
  assert.equal(opened[0]?.origin, 'http://localhost:4000')
  const status = await readKivoStatus(kivo())
  // Gives false when the state isn't 'ready', so one comparison checks both the state and the
  // address, which is stored in lower case.
  assert.equal(status.state === 'ready' && status.email, 'marie@exemple.fr')
})

test('a sign-in that is refused or cannot start has failed', async () => {
  const failed = { ok: false, cancelled: false }
  const refused = await signIn(new KivoLogin(), kivo(), (address) => void comeBack(address, { error: 'refused' }))
  assert.deepEqual(refused, failed)
  // A program that can't start must fail without ever asking for a page, hence the callback that
  // fails the test.
  assert.deepEqual(
    await signIn(new KivoLogin(), { file: join(home, 'missing'), args: [] }, () => assert.fail()),
    failed,
  )
})

test('a cancelled sign-in leaves nothing behind', { skip: process.platform !== 'linux' }, async () => {
  const login = new KivoLogin()
  const outcome = await signIn(login, kivo('ignore-signals'), () => login.cancel())
  assert.deepEqual(outcome, { ok: false, cancelled: true })
  // Looked up right after the outcome, so a cancelled login may report its end only once its
  // processes are gone.
  assert.deepEqual(running(), [])
  // Cancelling a login that has already ended must do no harm.
  login.cancel()
})

test('the status tells what is installed, whether it is recent enough, and whose it is', async () => {
  const person = { signedIn: true, account: 'camille@kivoai.example', accountId: 'u_camille', cliStatus: 'active' }
  // The first test left its account here, and `kivo()` would report it as signed in.
  rmSync(join(home, 'account.json'), { force: true })
  for (const [cmd, status] of [
    [null, { installed: false, signedIn: false }],
    [
      { file: join(home, 'missing'), args: [] },
      { installed: true, signedIn: false, updateRequired: false },
    ],
    [kivo(), { installed: true, version: '0.7.0', updateRequired: false, signedIn: false }],
    [
      { file: AGENT, args: ['--with=version:0.2.9'] },
      { installed: true, version: '0.2.9', updateRequired: true, ...person },
    ],
  ] as const) {
    assert.deepEqual(await account(cmd).status(), status)
  }
})

test('one sign-in at a time: who asks meanwhile shares its outcome, and nobody signs out', async () => {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  let started = 0
  const agent = account(
    { file: AGENT, args: [] },
    {
      agentSignIn: {
        run: () => {
          started++
          return promise
        },
      },
    },
  )
  // `signIn` reaches its shared promise without awaiting anything, so the second call finds the
  // one that the first has just stored.
  const both = [agent.signIn(), agent.signIn()]
  // The stub's promise is still open here, which keeps the sign-in running and makes the sign-out
  // refuse.
  await assert.rejects(agent.signOut(), { code: 'busy', message: 'Une connexion de Kivo CLI est en cours.' })
  resolve(true)
  assert.deepEqual(await Promise.all(both), [{ signedIn: true }, { signedIn: true }])
  assert.equal(started, 1)
  assert.deepEqual(await agent.signOut(), { signedIn: false })
})

test('an account question never fails', async () => {
  const rejecting = account(kivo(), { agentSignIn: { run: () => Promise.reject(new Error('no window')) } })
  assert.deepEqual(await rejecting.signIn(), { signedIn: false })
  // Asked twice, because a failed sign-in must also clear the shared promise so that a later one
  // can run.
  assert.deepEqual(await rejecting.signIn(), { signedIn: false })
  assert.deepEqual(await account(null).signIn(), { signedIn: false })
  assert.deepEqual(await account(null).signOut(), { signedIn: false })
})

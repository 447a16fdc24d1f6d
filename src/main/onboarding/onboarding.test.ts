/*
 * Tests the welcome assistant against a simulated computer. assistantOn builds an Onboarding whose
 * dependencies read a changeable set of facts and write what they are told to do into one list,
 * seen. A test changes the facts, sends a request or an event, lets the promises settle, and then
 * compares the steps of the page's state with that list. Two assistants that share a folder stand
 * for two runs of the application, because only the files in it pass from one to the other. Tests
 * about waiting replace setTimeout and move the time by hand.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { ShortcutKey } from '../../shared/core/desktopSettings.ts'
import { defaultSettings } from '../../shared/core/settings.ts'
import type { StepId, StepView, WelcomeState } from '../../shared/onboarding/welcome.ts'
import type { CodeStatus } from '../../shared/site/kivoAI.ts'
import { LIGHT } from '../../shared/windows/palette.ts'
import { newFolder } from '../core/testFolder.ts'
import type { GitDetection, GitInstallOutcome } from './git.ts'
import type { DownloadOutcome } from './kivoDownload.ts'
import { Onboarding, type OnboardingDeps } from './onboarding.ts'
import { readInstallerChoices, sanitizeRecord } from './record.ts'
import type { SetupResult } from './setupActions.ts'
import { sweepDownloads } from './welcomeActions.ts'

/**
 * Replies of the agent's status command. MISSING is also the starting fact of a new computer.
 */
const MISSING: CodeStatus = { installed: false, signedIn: false }
const agent = (version: string, account?: string): CodeStatus => ({
  ...{ installed: true, version, updateRequired: false, signedIn: account !== undefined },
  ...(account && { account }),
})
/** The agent is installed, but its version can't be read. */
const UNREADABLE: CodeStatus = { installed: true, signedIn: false, updateRequired: false }
const GIT: GitDetection = { state: 'present', version: '2.50', file: '/usr/bin/git' }

/** Builds the assistant on a computer that the test can change. */
function assistantOn(change: Partial<OnboardingDeps> = {}, folder = newFolder('welcome')) {
  // The functions below read this object at the time of the call. A test can therefore change a
  // fact after the assistant was built, but it must change this object and not replace it. By
  // default nobody is signed in, the agent is absent, Git is present and a download fails.
  const computer = {
    signedIn: false,
    kivo: MISSING as CodeStatus,
    git: GIT as GitDetection,
    bundled: null as string | null,
    settings: defaultSettings(),
    setup: { kivo: { status: 'absent' } } as SetupResult,
    download: { ok: false, reason: 'panne' } as DownloadOutcome,
    update: { code: 0, stdout: '', stderr: '' },
    wingetGit: { outcome: 'installed' } as GitInstallOutcome,
    refused: undefined as string | undefined,
    quickTaken: false,
  }
  // One list for several kinds of events, so that their order can be checked too: shown, hidden
  // and back for the window, paths opened in the site, settings patches as JSON, and addresses or
  // texts handed to the system.
  const seen: string[] = []
  // What the assistant gave to its window: the source of the page's state and the callbacks. It is
  // set when the window is created, and step and state read through it.
  let content: Parameters<OnboardingDeps['window']>[0] | undefined
  let isOpen = false
  let onCookie = () => {}
  // The given change is spread last and replaces whole entries. A test that passes its own
  // agentAccount must therefore provide both status and signIn.
  const deps: OnboardingDeps = {
    lang: 'fr',
    platform: 'linux',
    installed: true,
    dataFolder: folder,
    installFolder: '/home/marie/.local/bin',
    autoOpen: true,
    colors: () => LIGHT,
    window: (given) => {
      content = given
      return {
        get isOpen() {
          return isOpen
        },
        // Returns true only when the window was closed before. It is logged as shown in both
        // cases.
        open: () => {
          seen.push('shown')
          const isNew = !isOpen
          isOpen = true
          return isNew
        },
        // A hidden window still counts as open. Only close changes isOpen.
        hide: () => seen.push('hidden'),
        showQuietly: () => seen.push('back'),
        push: () => {},
        applyTheme: () => {},
        isPage: () => true,
        close: () => {
          isOpen = false
          given.onClosed()
        },
      }
    },
    windows: {
      current: () => ({
        visible: true,
        siteContentsId: 1,
        approvalShown: () => false,
        currentAppUrl: () => 'https://kivo.example/',
        showAndFocus: () => {},
        navigate: async (path) => void seen.push(path),
      }),
    },
    gestures: { lastInputAt: () => null },
    signIn: {
      isSignedIn: async () => computer.signedIn,
      // Keeps one listener. Once it is removed, signIn below still changes the fact but tells
      // nobody.
      onChange: (listener) => {
        onCookie = listener
        return () => {
          onCookie = () => {}
        }
      },
    },
    agentAccount: { status: async () => computer.kivo, signIn: async () => ({ signedIn: false }) },
    git: {
      detectGit: async () => computer.git,
      installGitWithWinget: async () => computer.wingetGit,
      startXcodeToolsInstall: async () => ({ outcome: 'started' }),
    },
    installQueue: { setup: async () => computer.setup, bundledKivoVersion: () => computer.bundled },
    download: async () => computer.download,
    updateAgent: async () => computer.update,
    settings: { get: () => computer.settings },
    settingsFlow: {
      // A refusal is thrown before the patch is logged, so seen holds only settings that were
      // accepted.
      apply: async (patch) => {
        if (computer.refused) throw new Error(computer.refused)
        seen.push(JSON.stringify(patch))
      },
    },
    shortcuts: {
      // A getter, because a test may set quickTaken after the dependencies were built.
      get taken(): ShortcutKey[] {
        return computer.quickTaken ? ['quickShortcut'] : []
      },
      quickFallback: () => 'Alt+Shift+K',
    },
    quickWindow: { focused: false, show: () => {} },
    openExternal: (address) => seen.push(address),
    copyText: async (text) => void seen.push(text),
    ...change,
  }
  const onboarding = new Onboarding(deps)
  // Lets chains of promises run to their end, for 20 turns of the event loop. It uses
  // setImmediate, which the tests leave real when they replace setTimeout, so it also works under
  // a stopped clock.
  const settle = async () => {
    for (let turn = 0; turn < 20; turn++) await new Promise((resolve) => setImmediate(resolve))
  }
  const state = () => content?.state() as WelcomeState
  const step = (id: StepId) => state().steps.find((view) => view.id === id) as StepView
  return {
    ...{ computer, seen, onboarding, settle, state, step, folder },
    comeBack: () => content?.onFocus(),
    // The fact changes before the listener is called, so that a read started by the listener
    // already finds the person signed in.
    signIn: () => {
      computer.signedIn = true
      onCookie()
    },
    // Reads the file and not the assistant's memory, and so proves what a later run would find.
    // Throws when nothing has been written yet.
    record: () => JSON.parse(readFileSync(join(folder, 'onboarding.json'), 'utf8')),
  }
}

type Assistant = ReturnType<typeof assistantOn>
/**
 * Clicks a button and waits until its step is no longer working. The first settle comes before the
 * first look, as the action may need a moment to begin. Don't use it when the test itself holds
 * back the answer that the action waits for, because the loop would not end.
 */
const run = async (assistant: Assistant, step: StepId, action: string) => {
  assistant.onboarding.request({ type: 'action', step, action } as never)
  do await assistant.settle()
  while (assistant.step(step).status === 'working')
  return assistant.step(step)
}

test('what is remembered and what the installer left read in full or not at all', () => {
  // Wrong types aren't converted: the text 'true' reads as false and the text '5' as null. Of the
  // steps, only git is kept, since 'x' is no known status and other is no known step.
  const kept = { seen: 'true', steps: { git: 'done', kivoCli: 'x', other: 'done' }, finishedAt: '5' }
  const empty = { version: 1, seen: false, finishedAt: null, steps: {}, installerApplied: null }
  assert.deepEqual(sanitizeRecord(kept), { ...empty, steps: { git: 'done' } })
  assert.deepEqual(sanitizeRecord([]), empty)
  // Unlike the record, these flags are read leniently: the text '0' is false and the number 1 is
  // true. A missing shortcut flag counts as true and a missing agent result as unknown.
  const choices = { id: 'a:1', protocol: '0', autostart: 1, git: 'no-winget' }
  assert.deepEqual(readInstallerChoices(choices), {
    ...{ id: 'a:1', protocol: false, autostart: true, desktopShortcut: true },
    ...{ kivoCli: 'unknown', git: 'no-winget' },
  })
  // Without a valid id the choices are refused as a whole. A blank or a 65th character is enough.
  assert.equal(readInstallerChoices({ id: 'a b' }), undefined)
  assert.equal(readInstallerChoices({ id: 'a'.repeat(65) }), undefined)
})

test('the installer’s choices are applied once', async () => {
  const change = { platform: 'win32' as const }
  const folder = newFolder('welcome')
  writeFileSync(join(folder, 'installer.json'), '{"id":"1","protocol":0,"autostart":1}')
  const first = assistantOn(change, folder)
  first.onboarding.start()
  // Checked without settling, so the choices must take effect within start() itself. protocol 0
  // becomes protocolWanted() false, and autostart 1 becomes the patch.
  assert.deepEqual([first.onboarding.protocolWanted(), first.seen], [false, ['{"openAtLogin":true}']])
  // installer.json is still there. Since the second assistant shares nothing but the folder, what
  // keeps the patch from being sent again must be on disk.
  const second = assistantOn(change, folder)
  second.onboarding.start()
  assert.deepEqual(second.seen, [])
})

/** Facts about the computer, and the status and buttons that the person sees in a step. */
const OFFERS: [Partial<Assistant['computer']>, StepId, string, string[]][] = [
  [{}, 'account', 'todo', ['signIn*', 'recheck']],
  [{ signedIn: true }, 'account', 'done', []],
  [{}, 'kivoCli', 'todo', ['downloadKivo*', 'openKivoDocs']],
  [{ bundled: '0.7.0' }, 'kivoCli', 'todo', ['installKivo*']],
  [{ kivo: agent('0.2.9') }, 'kivoCli', 'error', ['updateKivo*']],
  [{ kivo: agent('0.7.0') }, 'kivoCli', 'done', []],
  [{ kivo: UNREADABLE, bundled: '0.7.0' }, 'kivoCli', 'done', []],
  [{ kivo: UNREADABLE, signedIn: true }, 'kivoLink', 'todo', ['linkKivo*']],
  [{ kivo: agent('0.7.0') }, 'kivoLink', 'blocked', []],
  [{ kivo: agent('0.7.0'), signedIn: true }, 'kivoLink', 'todo', ['linkKivo*']],
  [{ kivo: agent('0.7.0', 'a@b.c') }, 'kivoLink', 'done', []],
  [{ git: { state: 'missing', install: 'winget', url: 'u' } }, 'git', 'todo', ['installGit*', 'openGitSite']],
  [{ git: { state: 'missing', install: 'manual', url: 'u' } }, 'git', 'todo', ['openGitSite*']],
  [{ git: { state: 'missing', install: 'manual', url: 'u', command: 'apt' } }, 'git', 'todo', ['copyCommand']],
  [{ quickTaken: true }, 'shortcuts', 'todo', ['useQuickFallback*', 'openSettings']],
]

test('each step tells what is so, and offers what fits', async () => {
  // Each row gets a fresh assistant, and its facts are set before open, which reads them. Two rows
  // are easy to misread: an agent whose version can't be read counts as done even when a bundled
  // one exists, and a linked agent is done even though the person isn't signed in to the site.
  for (const [facts, id, status, actions] of OFFERS) {
    const assistant = assistantOn()
    Object.assign(assistant.computer, facts)
    assistant.onboarding.open(id)
    await assistant.settle()
    const view = assistant.step(id)
    // The star marks the primary button, so a row also fixes which one stands out.
    const offered = view.actions.map((action) => action.id + (action.primary ? '*' : ''))
    assert.deepEqual([view.status, offered], [status, actions], JSON.stringify([facts, id]))
  }
})

test('the person goes through the steps, and finds the first one that is left', async () => {
  const assistant = assistantOn()
  const { onboarding, settle, state, folder } = assistant
  onboarding.open()
  await settle()
  assert.equal(state().current, 'account')
  await run(assistant, 'account', 'signIn')
  // The assistant steps aside before the site opens its sign-in page, and the note says what to do
  // there.
  assert.deepEqual(
    [assistant.seen.slice(-2), assistant.step('account').note?.slice(0, 13)],
    [['hidden', '/auth'], 'Connectez-vou'],
  )
  assistant.signIn()
  await settle()
  // The sign-in alone, without a click in the assistant, moves it to the next step and shows it
  // again.
  assert.deepEqual([state().current, assistant.seen.at(-1)], ['kivoCli', 'shown'])
  onboarding.request({ type: 'skip', step: 'kivoCli' })
  onboarding.request({ type: 'skip', step: 'git' })
  // Git is already present, so skipping it moves on but records nothing. Only the agent's step is
  // remembered as skipped. Both skips are on disk at once, without settling.
  assert.deepEqual([state().current, assistant.record().steps], ['shortcuts', { kivoCli: 'skipped' }])
  onboarding.close()

  // After a kill, only the file is left.
  const later = assistantOn({}, folder)
  // The sign-in isn't part of the record, so the new computer has to be told again. With the
  // account done and the agent skipped, the link is the first step left.
  later.computer.signedIn = true
  later.onboarding.open()
  await later.settle()
  assert.deepEqual([later.onboarding.firstRun, later.state().current], [false, 'kivoLink'])
})

test('a sign-in during a slow read still brings the assistant back', async () => {
  // Holds the reads of the agent's status open. Each call to status adds one resolver, and the
  // test decides when it is answered.
  const answers: ((status: CodeStatus) => void)[] = []
  const assistant = assistantOn({
    agentAccount: {
      status: () => new Promise((resolve) => answers.push(resolve)),
      signIn: async () => ({ signedIn: true }),
    },
  })
  assistant.onboarding.open()
  await run(assistant, 'account', 'signIn')
  // The sign-in arrives while a status read is still waiting. That read can't know of it, so a
  // second one has to follow. The optional calls let the test reach its assertion even when that
  // second read never starts.
  assistant.signIn()
  answers.shift()?.(MISSING)
  await assistant.settle()
  answers.shift()?.(MISSING)
  await assistant.settle()
  assert.equal(assistant.state().current, 'kivoCli')
})

test('a sign-in in the quick window leaves the keyboard there, and the assistant comes back afterwards', async (t) => {
  // Only setTimeout is replaced, so settle goes on working.
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const quickWindow = { focused: false, show: () => {} }
  const assistant = assistantOn({ quickWindow })
  assistant.onboarding.open()
  await run(assistant, 'account', 'signIn')
  quickWindow.focused = true
  assistant.signIn()
  await assistant.settle()
  // Ten seconds pass and nothing is shown, although the step has already moved on: progress and
  // the return of the window are separate.
  t.mock.timers.tick(10_000)
  assert.deepEqual([assistant.seen.at(-1), assistant.state().current], ['/auth', 'kivoCli'])
  quickWindow.focused = false
  t.mock.timers.tick(3000)
  // The window comes back through showQuietly, not through open, which would have logged shown.
  assert.equal(assistant.seen.at(-1), 'back')
})

test('what the person did elsewhere counts when they come back, also during a slow read', async () => {
  const answers: ((status: CodeStatus) => void)[] = []
  const status = () => new Promise<CodeStatus>((resolve) => answers.push(resolve))
  const assistant = assistantOn({ agentAccount: { status, signIn: async () => ({ signedIn: true }) } })
  assistant.onboarding.open()
  for (let time = 0; time < 3; time++) assistant.comeBack()
  answers.shift()?.(agent('0.7.0'))
  await assistant.settle()
  assert.equal(assistant.step('kivoCli').status, 'done')
  answers.shift()?.(MISSING)
  await assistant.settle()
  assert.deepEqual([assistant.step('kivoCli').status, answers.length], ['todo', 0])
})

test('a second click starts no long action again before its result is shown', async () => {
  const answers: ((status: CodeStatus) => void)[] = []
  let installs = 0
  const assistant = assistantOn({
    agentAccount: {
      status: () => new Promise((resolve) => answers.push(resolve)),
      signIn: async () => ({ signedIn: true }),
    },
    installQueue: {
      setup: async () => {
        installs += 1
        return assistant.computer.setup
      },
      bundledKivoVersion: () => '0.7.0',
    },
  })
  // Doesn't use run, which would loop here: the step stays working until the test answers the
  // status read.
  const click = async () => {
    assistant.onboarding.request({ type: 'action', step: 'kivoCli', action: 'installKivo' })
    await assistant.settle()
  }
  await click()
  await click()
  // The installation itself has already returned by the second click. What keeps the step busy is
  // the status read after it, so the guard must last until that read is answered.
  assert.deepEqual([installs, assistant.step('kivoCli').status], [1, 'working'])
  answers.shift()?.(agent('0.7.0'))
  await assistant.settle()
  assert.equal(assistant.step('kivoCli').status, 'done')
})

test('what goes wrong is told at its step, and can be tried again', async () => {
  const assistant = assistantOn()
  const { computer, settle, onboarding } = assistant
  onboarding.open()
  await settle()
  const failed = await run(assistant, 'kivoCli', 'downloadKivo')
  assert.match(`${failed.status} ${failed.error}`, /^error .*panne/)
  // An error leaves no note beside it, so the step doesn't tell two stories.
  assert.equal(failed.note, undefined)

  // The agent is put in place but its folder couldn't be added to the path. This is a success with
  // a note that names the folder, not an error.
  computer.download = { ok: true, version: '1.0.0', target: 't', size: 1 }
  computer.setup = {
    kivo: { status: 'installed', version: '1.0.0', target: 't', active: '/home/marie/.local/bin/kivo' },
    path: { status: 'failed', detail: 'x' },
  }
  computer.kivo = agent('0.2.0')
  const installed = await run(assistant, 'kivoCli', 'downloadKivo')
  assert.match(installed.note ?? '', /ajoutez \/home\/marie\/\.local\/bin à la main/)

  // A failed update must not be reported as "the latest version".
  computer.update = { code: 1, stdout: '', stderr: 'réseau coupé' }
  assert.match((await run(assistant, 'kivoCli', 'updateKivo')).error ?? '', /réseau coupé/)
  // The update succeeds and the version is still 0.2.0, which is what allows the note to call it
  // the latest one.
  computer.update = { code: 0, stdout: '', stderr: '' }
  const current = await run(assistant, 'kivoCli', 'updateKivo')
  assert.match(current.note ?? '', /0\.2\.0 est la dernière version publiée/)

  computer.git = { state: 'missing', install: 'winget', url: 'u' }
  // This outcome is no error: the step offers the installation for the whole machine as its first
  // button instead.
  computer.wingetGit = { outcome: 'needs-machine' }
  const forAll = await run(assistant, 'git', 'installGit')
  assert.deepEqual([forAll.error, forAll.actions[0]?.id], [undefined, 'installGitMachine'])
  // The exit code is shown in hexadecimal with capital letters, the form that the pattern below
  // expects.
  computer.wingetGit = { outcome: 'failed', code: 0x8a150010 }
  assert.match((await run(assistant, 'git', 'installGitMachine')).error ?? '', /0x8A150010/)

  // A refused setting puts its message at the step but leaves the status as it was. The next
  // attempt that succeeds clears the message.
  computer.refused = 'déjà pris'
  assert.equal((await run(assistant, 'startup', 'startupOn')).error, 'déjà pris')
  assert.equal(assistant.step('startup').status, 'done')
  computer.refused = undefined
  assert.equal((await run(assistant, 'startup', 'startupOn')).error, undefined, 'nothing is wrong any more')
})

test('why the agent was not installed is told in the person’s language', async () => {
  // The reason of a failure arrives in French or as a system error, whatever the person's
  // language. The rows check that both are turned into that language before they are put in the
  // sentence.
  for (const [lang, reason, told] of [
    ['en', 'la signature du manifeste de Kivo CLI n’est pas valable', /\(the signature .* is not valid\)\. Check your/],
    ['en', 'ENOSPC: no space left on device, write', /\(the disk is full\)/],
    ['fr', 'ENOSPC: no space left on device, write', /\(il n’y a plus de place sur le disque\)/],
  ] as const) {
    const assistant = assistantOn({ lang })
    assistant.computer.download = { ok: false, reason }
    assistant.onboarding.open()
    assert.match((await run(assistant, 'kivoCli', 'downloadKivo')).error ?? '', told)
  }
  const assistant = assistantOn({ lang: 'en' })
  // Two parts in one text: a French sentence and the system error after it. Both must be
  // translated, and the end of the pattern makes sure that nothing of the raw error is left.
  const reason = 'Kivo CLI n’a pas pu être mis en place : ENOSPC: no space left on device, rename'
  assistant.computer.setup = { kivo: { status: 'failed', reason } }
  assistant.onboarding.open()
  const { error } = await run(assistant, 'kivoCli', 'installKivo')
  assert.match(error ?? '', /could not be put in place: the disk is full$/)
})

test('what a download left whose application ended is removed at a later start, and nothing else', async (t) => {
  const folder = newFolder('temporary')
  // The environment belongs to the whole process, so it is restored afterwards. The default is
  // needed because assigning undefined to a variable of process.env would store the text
  // 'undefined'.
  const { TMPDIR = '/tmp' } = process.env
  t.after(() => {
    process.env.TMPDIR = TMPDIR
  })
  process.env.TMPDIR = folder
  // In seconds, as utimesSync expects. The first folder is 3601 seconds old and goes. The second
  // is 3541 seconds old, less than an hour, and stays. The third is old enough, but its name has a
  // suffix, so it stays too.
  const hourAgo = Date.now() / 1000 - 3601
  for (const [name, at] of [
    ['kivo-desktop-kivo-cli-aB3dE9', hourAgo],
    ['kivo-desktop-kivo-cli-aB3dE8', hourAgo + 60],
    ['kivo-desktop-kivo-cli-aB3dE9.mine', hourAgo],
  ] as const) {
    mkdirSync(join(folder, name))
    writeFileSync(join(folder, name, 'kivo.gz'), 'x')
    // Must come after the file is written, because creating a file in a folder renews the folder's
    // time.
    utimesSync(join(folder, name), at, at)
  }
  await sweepDownloads()
  assert.deepEqual(readdirSync(folder).sort(), ['kivo-desktop-kivo-cli-aB3dE8', 'kivo-desktop-kivo-cli-aB3dE9.mine'])
})

test('the gestures are ticked wherever they happen, and the last one moves on', async (t: TestContext) => {
  const assistant = assistantOn()
  const { onboarding, settle, state, step } = assistant
  // Comes before the assistant is opened, and must still be ticked when the step is shown.
  onboarding.gestureSeen('palette')
  onboarding.open('shortcuts')
  await settle()
  // The palette is the third gesture and is already done. The current one is the first that isn't.
  assert.deepEqual(
    step('shortcuts').gestures?.map(({ done, current }) => [done, current]),
    [
      ...[
        [false, true],
        [false, false],
      ],
      [true, false],
    ],
  )
  t.mock.timers.enable({ apis: ['setTimeout'] })
  onboarding.gestureSeen('quick')
  onboarding.gestureSeen('capture')
  // All three are done, but the page stays for a moment so that the last tick can be seen.
  assert.deepEqual([step('shortcuts').status, state().current], ['done', 'shortcuts'])
  t.mock.timers.tick(1400)
  // It moves on to the step after this one and not back to the account, which is still left to do.
  assert.equal(state().current, 'startup')
})

test('the assistant opens by itself once, when the site shows and asks nothing', (t: TestContext) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let visible = false
  let isAsked = false
  // Getters and functions, so that a change of visible or isAsked is seen by an assistant that is
  // already waiting.
  const windows = {
    current: () => ({
      get visible() {
        return visible
      },
      ...{ siteContentsId: 1, showAndFocus: () => {}, navigate: async () => {} },
      approvalShown: () => isAsked,
      currentAppUrl: () => 'x',
    }),
  }
  const { onboarding, folder, seen } = assistantOn({ windows })
  onboarding.start()
  // More than a minute with the main window hidden. Nothing may be shown, and no record may be
  // written either, because it would use up the one opening.
  for (let second = 0; second < 70; second++) t.mock.timers.tick(1000)
  assert.deepEqual([seen, existsSync(join(folder, 'onboarding.json'))], [[], false], 'hidden at login: next time, then')

  const quickWindow = { focused: false, show: () => {} }
  // The same folder without a record, so this is still a first run.
  const next = assistantOn({ windows, quickWindow }, folder)
  next.onboarding.start()
  t.mock.timers.tick(1200)
  visible = true
  isAsked = true
  // A question in the site holds the assistant back without ending the wait: after these 70
  // seconds, it still opens within a second once nothing stands in the way.
  for (let second = 0; second < 70; second++) t.mock.timers.tick(1000)
  assert.deepEqual(next.seen, [])
  isAsked = false
  quickWindow.focused = true
  t.mock.timers.tick(1000)
  assert.deepEqual(next.seen, [], 'the person writes in the quick window')
  quickWindow.focused = false
  t.mock.timers.tick(1000)
  // firstRun is false as soon as the window has been shown, not only when the steps are finished.
  assert.deepEqual([next.seen, next.onboarding.firstRun], [['shown'], false])

  let lastInput = 0
  const asked = assistantOn({ windows, quickWindow, gestures: { lastInputAt: () => lastInput } }, folder)
  isAsked = true
  // Opened by hand this time. A question in the site makes the window step aside, and the rest
  // checks what delays its return.
  asked.onboarding.open()
  t.mock.timers.tick(10_000)
  assert.deepEqual(asked.seen, ['shown', 'hidden'])
  isAsked = false
  // The input time changes once and then stays at 1. Typing therefore delays the return only for a
  // while, as the last check brings the window back with the same value.
  lastInput = 1
  t.mock.timers.tick(3000)
  assert.equal(asked.seen.length, 2, 'the person writes there')
  visible = false
  t.mock.timers.tick(10_000)
  assert.equal(asked.seen.length, 2, 'the person closed the main window to the tray')
  visible = true
  quickWindow.focused = true
  t.mock.timers.tick(10_000)
  assert.equal(asked.seen.length, 2, 'the person writes in the quick window')
  quickWindow.focused = false
  // No obstacle is left: the main window is visible, nothing is asked, and the quick window has
  // lost the keyboard.
  t.mock.timers.tick(3000)
  assert.equal(asked.seen.at(-1), 'back')
})

/*
 * Tries the detection and installation of git as they go on Linux, macOS and Windows. Two tests
 * write small shell scripts below `home` and run them for real. The others pass in a `Computer`
 * that knows a list of paths, answers with one fixed result and notes what it was asked to run, so
 * no package manager starts. The search path travels in an environment object, which a successful
 * installation changes in place.
 */
import assert from 'node:assert/strict'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { type Computer, detectGit, installGitWithWinget, linuxGitCommand, startXcodeToolsInstall } from './git.ts'

const home = mkdtempSync(join(tmpdir(), 'kivo-find-git-'))
after(() => rmSync(home, { recursive: true, force: true }))

/** Creates a program of that name in its own folder. */
function program(name: string, script: string): string {
  // With a folder for each program, several files can share the name `git` and each can be a
  // separate entry in a search path.
  const file = join(mkdtempSync(join(home, 'bin-')), name)
  writeFileSync(file, `#!/bin/sh\n${script}\n`)
  chmodSync(file, 0o755)
  return file
}

/** Builds a computer that has these files, and on which every program ends with `result`. */
function computer(files: string[], result: { code?: number | null; out?: string } = {}) {
  const ran: string[][] = []
  const answers: Computer = {
    isFile: (path) => files.includes(path),
    exists: (path) => files.includes(path),
    // The failed read makes `detectGit` treat `/etc/os-release` as empty, which leads to the
    // default apt command.
    read: () => {
      throw new Error('no such file')
    },
    run: async (file, args) => {
      ran.push([file, ...args])
      return { code: 0, out: 'git version 2.51.0.windows.1\n', ...result }
    },
  }
  return { ...answers, ran }
}

const GIT = 'C:\\Program Files\\Git\\cmd\\git.exe'
const WINGET = 'C:\\Users\\me\\AppData\\Local\\Microsoft\\WindowsApps\\winget.exe'
/**
 * Builds a new object at each call, because a successful installation rewrites `Path` in the one
 * it gets.
 */
const windows = () => ({
  Path: '.;tools;C:\\Windows',
  ProgramFiles: 'C:\\Program Files',
  LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local',
})

test('the first git along the search path is the one that is there', async () => {
  const git = program('git', 'echo "git version 2.39.5 (Apple Git-154)"')
  // The home folder has no `git` yet, and a second `git` stands behind the wanted one, so both the
  // skipping and the order count.
  const PATH = [home, 'bin', '', join(git, '..'), join(program('git', ''), '..')].join(':')
  assert.deepEqual(await detectGit({ PATH }, 'linux'), { state: 'present', version: '2.39.5', file: git })

  // Neither exit code 3 nor the unknown text hides the program; only its version becomes null.
  const odd = program('git', 'echo "something else" >&2; exit 3')
  // A folder named `git` comes first in the path and must not pass for a program.
  mkdirSync(join(home, 'git'))
  assert.deepEqual(await detectGit({ PATH: `${home}:${join(odd, '..')}` }, 'linux'), {
    state: 'present',
    version: null,
    file: odd,
  })
})

test('without git the person learns how to get it on their system', async () => {
  const site = 'https://git-scm.com/downloads'
  for (const [platform, files, answer] of [
    ['linux', [], { install: 'manual', command: 'sudo apt install git', url: site }],
    ['darwin', ['/usr/bin/git'], { install: 'xcode', url: site }],
    ['win32', [], { install: 'manual', url: `${site}/win` }],
    ['win32', [WINGET], { install: 'winget', url: `${site}/win` }],
    ['win32', ['C:\\Windows\\winget.exe'], { install: 'winget', url: `${site}/win` }],
  ] as const) {
    const env = platform === 'win32' ? windows() : { PATH: '/bin' }
    const found = await detectGit(env, platform, computer([...files], { code: 2 }))
    assert.deepEqual(found, { state: 'missing', ...answer }, platform)
  }
})

test('git is found in the places of each system', async () => {
  for (const [platform, files, file] of [
    ['linux', ['/usr/bin/git'], '/usr/bin/git'],
    ['linux', ['/usr/local/bin/git'], '/usr/local/bin/git'],
    ['darwin', ['/usr/bin/git', '/var/db/xcode_select_link'], '/usr/bin/git'],
    // Without Apple's tools, the first one only offers to install them.
    ['darwin', ['/usr/bin/git', '/usr/local/bin/git'], '/usr/local/bin/git'],
    ['win32', [GIT], GIT],
    ['win32', [GIT, 'C:\\Windows\\git.exe'], 'C:\\Windows\\git.exe'],
  ] as const) {
    // None of the listed files lies in `/bin`, so on Linux and macOS the match cannot come from
    // the search path.
    const env = platform === 'win32' ? windows() : { PATH: '/bin' }
    const found = await detectGit(env, platform, computer([...files]))
    assert.deepEqual(found, { state: 'present', version: '2.51.0', file })
  }
})

test('the command fits the Linux system', () => {
  // Mint matches through `ID_LIKE`, `VERSION_ID` must not be read as `ID`, and capitals, quotes
  // and carriage returns must not disturb the match.
  for (const [osRelease, command] of [
    ['NAME=x\nID=linuxmint\nID_LIKE="ubuntu debian"\n', 'sudo apt install git'],
    ['ID="opensuse-tumbleweed"\nID_LIKE="opensuse suse"', 'sudo zypper install git'],
    ['VERSION_ID=9\r\nID=Rocky\r\nID_LIKE="rhel centos"\r\n', 'sudo dnf install git'],
    ['ID=manjaro\nID_LIKE=arch', 'sudo pacman -S git'],
    ['ID=alpine', 'sudo apk add git'],
    ['ID=gentoo', 'sudo apt install git'],
    ['', 'sudo apt install git'],
  ] as const) {
    assert.equal(linuxGitCommand(osRelease), command)
  }
})

test('the Windows package manager installs git, and the application finds it at once', async () => {
  const env = windows()
  const here = computer([WINGET, GIT])
  assert.deepEqual(await installGitWithWinget('user', env, here), { outcome: 'installed' })
  assert.deepEqual(here.ran, [
    [
      ...[WINGET, 'install', '--id', 'Git.Git', '-e', '--source', 'winget', '--scope', 'user', '--silent'],
      ...['--accept-package-agreements', '--accept-source-agreements', '--disable-interactivity'],
    ],
  ])
  // The folder of `GIT` goes in front of the old path, so this running process finds git without a
  // restart.
  assert.equal(env.Path, `C:\\Program Files\\Git\\cmd;${windows().Path}`)

  assert.deepEqual(await installGitWithWinget('user', env, computer([])), { outcome: 'failed', code: null })
  // The large numbers are the unsigned decimal forms of the constants in `WINGET`: 2316632161 is
  // 0x8a150061, already installed. Code 2316632080 asks for the machine scope only after a user
  // install; with the machine scope it is a plain failure.
  for (const [scope, code, outcome] of [
    ['user', 2316632161, { outcome: 'present' }],
    ['user', 2316632080, { outcome: 'needs-machine' }],
    ['machine', 2316632080, { outcome: 'failed', code: 2316632080 }],
    ['machine', 2316632332, { outcome: 'cancelled' }],
    ['machine', 1223, { outcome: 'cancelled' }],
    ['user', 5, { outcome: 'failed', code: 5 }],
    ['user', null, { outcome: 'failed', code: null }],
  ] as const) {
    assert.deepEqual(await installGitWithWinget(scope, env, computer([WINGET], { code })), outcome)
  }
})

test('an installer that does not start is told as a failure', async () => {
  // The empty script ends at once, yet the outcome is `started`, because the promise settles when
  // the process spawns and not when it exits.
  assert.deepEqual(await startXcodeToolsInstall(program('xcode-select', '')), { outcome: 'started' })
  assert.deepEqual(await startXcodeToolsInstall(join(home, 'missing')), { outcome: 'failed', code: null })
})

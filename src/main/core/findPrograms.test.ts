/*
 * Tests two users of the search path: alongPath, which lists where a program may lie, and
 * ensureGitOnPath, which changes the given environment in place.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { alongPath } from './findPrograms.ts'
import { ensureGitOnPath } from './git.ts'

test('no project folder can provide a program through the search path', () => {
  // The empty first entry is dropped like the relative ones, while a folder with a space stays
  // whole.
  assert.deepEqual(alongPath('git', { PATH: ':.:bin:/usr/bin:/b c' }, 'linux'), ['/usr/bin/git', '/b c/git'])
  assert.deepEqual(alongPath('git.exe', { pAtH: ';tools;C:\\Git' }, 'win32'), ['C:\\Git\\git.exe'])
  assert.deepEqual(alongPath('git', {}, 'linux'), [])
})

test('on Windows an installed git comes in front of a search path that lacks one, once', () => {
  const git = 'D:\\Programs\\Git\\cmd\\git.exe'
  const installed = (path: string) => path === git
  const env = { PATH: 'C:\\Windows', ProgramFiles: 'C:\\Program Files', LOCALAPPDATA: 'D:\\' }
  ensureGitOnPath(env, 'linux', installed)
  assert.equal(env.PATH, 'C:\\Windows')
  // The second round must leave the path as the first one made it.
  for (let times = 0; times < 2; times++) ensureGitOnPath(env, 'win32', installed)
  assert.equal(env.PATH, 'D:\\Programs\\Git\\cmd;C:\\Windows')

  // Without a search path, the variable is created only once a git is found.
  const bare: NodeJS.ProcessEnv = { LOCALAPPDATA: 'D:\\' }
  ensureGitOnPath(bare, 'win32', () => false)
  assert.equal('Path' in bare, false)
  ensureGitOnPath(bare, 'win32', installed)
  assert.equal(bare.Path, 'D:\\Programs\\Git\\cmd;')
})

/*
 * Checks the paths and arguments built for editors, terminals and the trash on each platform. The
 * platform, environment, home folder and file check are all passed in, so Windows and macOS
 * results can be compared on any machine without the programs being installed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { editorCandidates, terminalCommand, trashOpener } from './openers.ts'

/**
 * The Windows folder is on drive D so that a path built from the environment can be told from the
 * C:\Windows default.
 */
const WINDOWS = {
  LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local',
  ProgramFiles: 'C:\\Program Files',
  'ProgramFiles(x86)': 'C:\\Program Files (x86)',
  SystemRoot: 'D:\\Windows',
}

test('editors are looked for where their installers put them, VS Code first', () => {
  const files = (platform: string, env = {}, home = '/home/me') =>
    editorCandidates(platform, env, home).map(({ name, file }) => `${name} ${file}`)
  assert.deepEqual(files('win32', WINDOWS), [
    'vscode C:\\Users\\me\\AppData\\Local\\Programs\\Microsoft VS Code\\Code.exe',
    'vscode C:\\Program Files\\Microsoft VS Code\\Code.exe',
    'vscode C:\\Program Files (x86)\\Microsoft VS Code\\Code.exe',
    'cursor C:\\Users\\me\\AppData\\Local\\Programs\\cursor\\Cursor.exe',
    'cursor C:\\Program Files\\Cursor\\Cursor.exe',
    'cursor C:\\Program Files (x86)\\Cursor\\Cursor.exe',
  ])
  // Without environment variables, the per-user path is derived from the home folder and the
  // Program Files candidates disappear.
  assert.deepEqual(files('win32', {}, 'C:\\me'), [
    'vscode C:\\me\\AppData\\Local\\Programs\\Microsoft VS Code\\Code.exe',
    'cursor C:\\me\\AppData\\Local\\Programs\\cursor\\Cursor.exe',
  ])
  assert.deepEqual(files('darwin'), [
    'vscode /Applications/Visual Studio Code.app/Contents/Resources/app/bin/code',
    'vscode /home/me/Applications/Visual Studio Code.app/Contents/Resources/app/bin/code',
    'cursor /Applications/Cursor.app/Contents/Resources/app/bin/cursor',
    'cursor /home/me/Applications/Cursor.app/Contents/Resources/app/bin/cursor',
  ])
  // Only VS Code gets a snap path, so the word occurs once in the joined list.
  assert.equal(files('linux').join().match(/snap/g)?.length, 1)
})

test('the terminal is the first one that is there, and no folder’s name is a command to it', () => {
  // These stand in for the disk: everything exists, everything but Windows Terminal exists, or
  // only the old PowerShell does.
  const all = () => true
  const shells = (file: string) => !file.endsWith('wt.exe')
  const old = (file: string) => file.endsWith('powershell.exe')
  // The semicolon row skips Windows Terminal although it exists, because that program would read
  // the rest of the folder's name as a command. In the row with three Linux terminals, ptyxis wins
  // because it comes first in the list of preferences.
  for (const [platform, dir, exists, command] of [
    ['win32', 'C:\\a b', all, [`${WINDOWS.LOCALAPPDATA}\\Microsoft\\WindowsApps\\wt.exe`, '-d', 'C:\\a b']],
    ['win32', 'C:\\a;calc', all, ['C:\\Program Files\\PowerShell\\7\\pwsh.exe', '-NoExit', '-NoLogo']],
    ['win32', 'C:\\a', shells, ['C:\\Program Files\\PowerShell\\7\\pwsh.exe', '-NoExit', '-NoLogo']],
    ['win32', 'C:\\a', old, ['D:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe', '-NoExit', '-NoLogo']],
    ['darwin', '/a b', all, ['/usr/bin/open', '-a', 'Terminal', '/a b']],
    ['linux', '/a b', all, ['/usr/bin/x-terminal-emulator']],
    [
      'linux',
      '/a b',
      (file: string) => /gnome|konsole|ptyxis/.test(file),
      ['/usr/bin/ptyxis', '--new-window', '--working-directory=/a b'],
    ],
    ['linux', '/a b', () => false, undefined],
  ] as const) {
    const found = terminalCommand(platform, dir, WINDOWS, exists)
    assert.deepEqual(found ? [found.file, ...found.args] : undefined, command, `${platform} ${dir}`)
  }
})

test('each system shows its own trash', () => {
  assert.deepEqual(trashOpener('darwin', {}, '/Users/me'), { kind: 'path', path: '/Users/me/.Trash' })
  // With SystemRoot missing, the Windows folder comes from windir.
  assert.deepEqual(trashOpener('win32', { windir: 'E:\\W' }, ''), {
    kind: 'spawn',
    commands: [['E:\\W\\explorer.exe', 'shell:RecycleBinFolder']],
  })
})

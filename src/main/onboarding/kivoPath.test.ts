/*
 * Checks how a folder gets onto the search path, in two halves. The Windows half feeds registry
 * export text and `Path` values to pure functions, so it needs no registry and runs on any system.
 * The Unix half writes real start-up files in throwaway home folders and then, where a shell is
 * installed, starts it to see whether it finds the command. Those homes share one temporary root,
 * which is removed after the last test.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { after, test } from 'node:test'
import { agentScript } from './fixture.ts'
import { addToUnixShellPath, parseRegExport, shellRcFor, unixPathHas, windowsPathWith } from './kivoPath.ts'

const root = mkdtempSync(join(tmpdir(), 'kivo-path-'))
after(() => rmSync(root, { recursive: true, force: true }))

test('a text value is read from an export with its type, and any other value is none', () => {
  // Puts each row between a foreign value and a later "path", which shows that names match in any
  // case and that the first match wins. The row without quotes around its name isn't a value line,
  // so the search goes on and returns "later".
  const file = (line: string) => `\ufeff[HKEY_CURRENT_USER\\Environment]\r\n"TEMP"="x"\r\n${line}\r\n"path"="later"\r\n`
  for (const [line, value] of [
    ['"PATH"="C:\\\\a b;\\"q\\""', { type: 'REG_SZ', value: 'C:\\a b;"q"' }],
    ['"Path"=hex(2):25,00,\\\r\n  e9, 00,00,00', { type: 'REG_EXPAND_SZ', value: '%é' }],
    ['"Path"=hex(2):ff,fe,41,00', { type: 'REG_EXPAND_SZ', value: '\ufeffA' }],
    ['"Path"=hex(2):', { type: 'REG_EXPAND_SZ', value: '' }],
    ['"Path"=hex(2):25,00,41', undefined],
    ['"Path"=hex(2):125,00', undefined],
    ['"Path"=hex(7):25,00', undefined],
    ['"Path"=dword:00000001', undefined],
    ['Path="C:"', { type: 'REG_SZ', value: 'later' }],
  ] as const) {
    assert.deepEqual(parseRegExport(file(line), 'Path'), value, line)
  }
  assert.equal(parseRegExport(file(''), 'Pat'), undefined)
})

test('a folder joins a Path text at its end, unless it is there in another form', () => {
  // The variable is `Home_1` here but `%HOME_1%` in the row, because Windows ignores case in
  // variable names. `%NONE%` has no value, stays as text and so doesn't match.
  const [dir, env] = ['C:\\Users\\me\\Kivo', { Home_1: 'C:\\Users\\me' }]
  for (const [raw, value] of [
    ['', dir],
    [';;', dir],
    ['C:\\a;', `C:\\a;${dir}`],
    ['C:\\a;%NONE%\\Kivo', `C:\\a;%NONE%\\Kivo;${dir}`],
    [' c:\\users\\ME\\kivo\\/ ;C:\\a;', undefined],
    ['C:\\a;%HOME_1%\\Kivo', undefined],
  ] as const) {
    // An undefined `value` stands for a `Path` that must come back exactly as it was, including
    // its blanks and trailing semicolons.
    assert.deepEqual(windowsPathWith(raw, dir, env), { value: value ?? raw, changed: value !== undefined })
  }
})

test('each shell has its start-up file', () => {
  for (const [shell, platform, file] of [
    ['/usr/local/bin/fish', 'linux', '.config/fish/conf.d/kivo.fish'],
    ['/bin/zsh', 'linux', '.zshrc'],
    ['/bin/bash', 'linux', '.bashrc'],
    ['/bin/bash', 'darwin', '.bash_profile'],
    ['/bin/ksh', 'linux', '.profile'],
    ['', 'linux', '.profile'],
    [undefined, 'darwin', '.zshrc'],
  ] as const) {
    assert.equal(shellRcFor(shell, platform, '/home/me').file, `/home/me/${file}`)
  }
  for (const [path, has] of [
    ['/bin:/home/me/.local/bin//', true],
    ['/bin:/home/me/.local/BIN', false],
    [undefined, false],
  ] as const) {
    assert.equal(unixPathHas(path, '/home/me/.local/bin'), has)
  }
})

test('a start-up file is appended to, once', () => {
  const home = mkdtempSync(join(root, 'home-'))
  const add = (shell: string) => addToUnixShellPath(join(home, 'bin'), { SHELL: shell }, home, 'linux')
  const file = join(home, '.bashrc')
  // The missing line break at the end matters: the block has to start with its own, or its marker
  // would join the alias.
  writeFileSync(file, 'alias ll="ls -l"')
  assert.deepEqual(add('/bin/bash'), { status: 'added', file })
  const block = `\n# >>> kivo cli >>>\nexport PATH="${home}/bin:$PATH"\n# <<< kivo cli <<<\n`
  assert.equal(readFileSync(file, 'utf8'), `alias ll="ls -l"${block}`)
  // Text after the block shows that the marker is found anywhere in the file, not just at its end.
  appendFileSync(file, 'more\n')
  assert.deepEqual(add('/bin/bash'), { status: 'present', file })
  assert.equal(readFileSync(file, 'utf8'), `alias ll="ls -l"${block}more\n`)

  const fish = join(home, '.config/fish/conf.d/kivo.fish')
  // The fish file is rewritten as a whole, so the second run also reports "added", yet the lines
  // aren't doubled.
  for (let time = 0; time < 2; time++) assert.deepEqual(add('/bin/fish'), { status: 'added', file: fish })
  assert.equal(readFileSync(fish, 'utf8'), `# Kivo CLI\nfish_add_path -g ${home}/bin\n`)

  const zshrc = join(home, '.zshrc')
  // A folder in place of the file makes reading fail with an error other than ENOENT, which must
  // not pass for an empty file.
  mkdirSync(zshrc)
  assert.deepEqual(add('/bin/zsh'), { status: 'failed', file: zshrc, detail: `${zshrc} n’a pas pu être modifié.` })
  assert.equal(addToUnixShellPath(`${home}/a\nb`, { SHELL: '/bin/sh' }, home, 'linux').status, 'failed')
  assert.ok(!existsSync(join(home, '.profile')))
})

test('a start-up file stays as it is when the disk has no room for all of it', { skip: !existsSync('/bin/sh') }, () => {
  const module = JSON.stringify(join(import.meta.dirname, 'kivoPath.ts'))
  for (const [shell, name, dir] of [
    ['sh', '.profile', '/home/me/bin'],
    ['fish', '.config/fish/conf.d/kivo.fish', `/home/me/${'bin'.repeat(400)}`],
  ] as const) {
    const home = mkdtempSync(join(root, 'home-'))
    const file = join(home, name)
    // These 980 bytes leave 44 below the limit, while the block for `/home/me/bin` needs 72. The
    // append therefore stops midway and must be cut back to 980. The fish text exceeds the limit
    // by itself, as its folder name alone has over 1200 characters.
    const before = '# mine\n'.repeat(140)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, before)
    const add = `import(${module}).then((path) => {
      console.log(path.addToUnixShellPath('${dir}', { SHELL: '${shell}' }, ${JSON.stringify(home)}, 'linux').status)
    })`
    // Limits every file to 1024 bytes, so that the last write fails in the middle, as on a full disk.
    const output = execFileSync('/bin/sh', ['-c', 'ulimit -f 2; exec "$0" -e "$1"', process.execPath, add])
    assert.equal(output.toString(), 'failed\n')
    assert.equal(readFileSync(file, 'utf8'), before, shell)
    // A partly written temporary file beside the target would show up here.
    assert.deepEqual(readdirSync(dirname(file)), [basename(file)])
  }
})

test('bash on a Mac still reads the start-up file that the person has', { skip: !existsSync('/bin/bash') }, () => {
  for (const own of ['.bash_profile', '.bash_login', '.profile']) {
    const home = mkdtempSync(join(root, 'home-'))
    const bin = join(home, 'bin')
    mkdirSync(bin)
    writeFileSync(join(bin, 'kivo'), agentScript('1.2.3'), { mode: 0o755 })
    writeFileSync(join(home, own), 'export MINE=kept\n')
    const env = { HOME: home, SHELL: '/bin/bash', PATH: '/usr/bin:/bin' }
    // Bash reads just the first login file it finds, so creating `.bash_profile` next to an
    // existing `.profile` would silence the latter.
    assert.deepEqual(addToUnixShellPath(bin, env, home, 'darwin'), { status: 'added', file: join(home, own) })
    const output = execFileSync('/bin/bash', ['-lc', 'echo $MINE; kivo --version'], { env })
    assert.equal(output.toString(), 'kept\nKivo CLI 1.2.3\n', own)
  }
})

for (const [shell, args, variable] of [
  ['/bin/sh', ['-l'], ''],
  ['/bin/bash', ['-i'], ''],
  ['/usr/bin/zsh', ['-li'], ''],
  ['/usr/bin/zsh', ['-li'], 'ZDOTDIR'],
  ['/usr/bin/fish', ['-l'], ''],
  ['/usr/bin/fish', ['-l'], 'XDG_CONFIG_HOME'],
] as const) {
  const skip = !existsSync(shell) && `${shell} is not installed`
  const place = variable && `, with its files in ${variable}`
  test(`${shell} finds the agent whatever its folder is called${place}`, { skip }, () => {
    // Unescaped, the last name would run `touch pwned` in the home folder, which is the working
    // directory below.
    for (const name of ['plain', 'with blank', `$(touch pwned) \`touch pwned\` "q" \\ 'é' $HOME`]) {
      const home = mkdtempSync(join(root, 'home-'))
      const bin = join(home, name)
      mkdirSync(bin)
      const files = join(home, 'files')
      // The folder must exist beforehand for zsh, since appending creates a missing file but not
      // its parent.
      if (variable) mkdirSync(files)
      writeFileSync(join(bin, 'kivo'), agentScript('1.2.3'), { mode: 0o755 })
      const env = { HOME: home, SHELL: shell, PATH: '/usr/bin:/bin', ...(variable && { [variable]: files }) }
      assert.equal(addToUnixShellPath(bin, env, home, 'linux').status, 'added')
      const output = execFileSync(shell, [...args, '-c', 'kivo --version'], { env, cwd: home, stdio: 'pipe' })
      // The `m` flag lets an interactive shell print other lines around the version.
      assert.match(output.toString(), /^Kivo CLI 1\.2\.3$/m, name)
      assert.ok(!existsSync(join(home, 'pwned')))
    }
  })
}

/*
 * Checks which file the system is told to start, and how that path is written into Linux desktop
 * entries. Both matter when the path is unusual: an inherited `APPIMAGE` may name another program,
 * and special characters must survive the entry's quoting.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { autostartEntry, autostartFile, linkHandlerEntry } from './desktopEntry.ts'
import { launcherPath, ownAppImage } from './launcher.ts'

test('another program’s AppImage is never taken for the application’s own', () => {
  const editor = '/home/me/Editor.AppImage'
  // In the third case `/tmp/.mount` is a prefix of the executable's path as text, but not its
  // parent folder: the relative path is `../.mount-other/kivo-desktop`. Without `APPDIR` there is
  // nothing to compare, and `APPIMAGE` is taken as it is.
  for (const [env, exe, own] of [
    [{ APPIMAGE: '/a/Kivo.AppImage', APPDIR: '/tmp/.mount_k' }, '/tmp/.mount_k/kivo-desktop', '/a/Kivo.AppImage'],
    [{ APPIMAGE: editor, APPDIR: '/tmp/.mount_e' }, '/opt/Kivo/kivo-desktop', undefined],
    [{ APPIMAGE: editor, APPDIR: '/tmp/.mount' }, '/tmp/.mount-other/kivo-desktop', undefined],
    [{ APPIMAGE: '/a/Kivo.AppImage' }, '/opt/Kivo/kivo-desktop', '/a/Kivo.AppImage'],
    [{}, '/opt/Kivo/kivo-desktop', undefined],
  ] as const) {
    assert.equal(ownAppImage(env, exe), own)
    assert.equal(launcherPath(env, exe), own ?? exe)
  }
})

test('the desktop reads the launcher’s path as it is, whatever its name holds', () => {
  assert.equal(
    autostartFile({ XDG_CONFIG_HOME: '' }, '/home/me'),
    '/home/me/.config/autostart/fr.kivoai.desktop.desktop',
  )
  const odd = '/opt/a "b" $c `d` 50%/kivo'
  // A percent sign is doubled because a single one begins a field code, such as the `%u` below.
  assert.match(autostartEntry(odd), /^Exec="\/opt\/a \\"b\\" \\\$c \\`d\\` 50%%\/kivo" --hidden$/m)
  const entry = linkHandlerEntry(odd, '/a\\b.png')
  assert.match(entry, /^Exec="\/opt\/a \\"b\\" \\\$c \\`d\\` 50%%\/kivo" %u$/m)
  assert.match(entry, /^Icon=\/a\\\\b\.png$/m)
  assert.equal(autostartEntry('/k').split('\n').length, 7)
})

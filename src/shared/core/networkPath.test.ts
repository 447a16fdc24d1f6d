/*
 * Checks which paths count as another network location than the folder, with the Windows rules,
 * the Mac rules and those of other systems in separate tests. The table rows hold the target, the
 * folder and the expected answer. The Mac rules read a mount table and a callback kept in module
 * variables, so both are reset after each test.
 */
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { knownNetworkMounts, networkPath, onUnknownMacVolume, setNetworkMounts } from './networkPath.ts'

// An empty record leaves the volume set undefined, not empty, which is the state before the first
// reading. Without the reset, volumes set by one test would stay known in the next.
afterEach(() => {
  setNetworkMounts({})
  onUnknownMacVolume(() => {})
})

test('on Windows another share, a device and the long forms are other network locations', () => {
  const disk = 'C:\\work'
  const share = '\\\\Server\\Team\\app'
  // Server and share must both match, whatever the slashes and ASCII case. Device and long forms
  // count as elsewhere even when they name the folder's own disk or share.
  for (const [target, folder, other] of [
    ['C:\\x', disk, false],
    ['\\x', disk, false],
    ['..\\x', disk, false],
    ['\\\\evil\\share\\x', disk, true],
    ['//evil/share/x', disk, true],
    ['\\\\server\\TEAM\\other', share, false],
    ['/\\SERVER\\/team', share, false],
    ['\\\\server\\other\\x', share, true],
    ['\\\\server', share, true],
    ['\\\\?\\UNC\\server\\team\\x', share, true],
    ['\\\\.\\pipe\\x', disk, true],
    ['\\\\?\\C:\\work', disk, true],
    ['\\??\\C:\\work', disk, true],
    ['\\\\server\\team', '/', true],
  ] as const) {
    assert.equal(networkPath(target, folder, 'win32'), other, `${target} for ${folder}`)
  }
})

test('on a Mac, volumes that are not known as local count as network until they are', () => {
  let asked = 0
  onUnknownMacVolume(() => asked++)
  assert.equal(networkPath('/Volumes/USB/x', '/Users/me', 'darwin'), true, 'before the first reading')
  assert.equal(asked, 1)

  // Two of the five entries survive: the relative path, the root and the number are dropped. The
  // second loses its data volume prefix and becomes `/mnt/nfs`.
  setNetworkMounts({
    network: ['/Volumes/Équipe', '/System/Volumes/Data/mnt/nfs', 'relative', '/', 5],
    volumes: ['Macintosh HD', 'USB', 'Équipe'],
  })
  const nfd = (text: string) => text.normalize('NFD')
  // Mounts match by whole path components, so `/mnt/nfs2` isn't under `/mnt/nfs`.
  for (const [target, folder, other] of [
    ['/Volumes/USB/x', '/Users/me', false],
    ['/volumes/équipe/x', '/Users/me', true],
    [nfd('/Volumes/Équipe/x'), '/Volumes/équipe/app', false],
    ['/Volumes/Équipe 2', '/Volumes/Équipe', true],
    ['/mnt/nfs', '/Users/me', true],
    ['/System/Volumes/Data/System/Volumes/Data/mnt/nfs/x', '/Users/me', true],
    ['/mnt/nfs2', '/Users/me', false],
    ['/Net/host/x', '/Users/me', true],
    ['/net/host/x', '/Network/host', true],
    ['/net/host/x', '/NET/host/y', false],
    ['/Users/other', '/Volumes/Équipe', false],
  ] as const) {
    assert.equal(networkPath(target, folder, 'darwin'), other, `${target} for ${folder}`)
  }
  assert.equal(asked, 2, 'only “Équipe 2” was unknown')

  const copy = knownNetworkMounts()
  assert.deepEqual(copy, { network: ['/volumes/équipe', '/mnt/nfs'], volumes: ['macintosh hd', 'usb', 'équipe'] })
  // The copied keys are already folded, so folding them again changes nothing.
  setNetworkMounts(structuredClone(copy))
  assert.deepEqual(knownNetworkMounts(), copy, 'a worker loads the same table')
})

test('elsewhere only what is mounted on demand is a network location', () => {
  // Case matters here, and `/net` alone names no host.
  for (const [target, folder, other] of [
    ['/net/host/x', '/home/me', true],
    ['/net/host/x', '/net/host/y', false],
    ['/net/host/x', '/net/other', true],
    ['/Network/host', '/home/me', true],
    ['/NET/host', '/home/me', false],
    ['/net', '/home/me', false],
    ['net/host', '/home/me', false],
  ] as const) {
    assert.equal(networkPath(target, folder, 'linux'), other, `${target} for ${folder}`)
  }
})

// biome-ignore-all lint/correctness/noNodejsModules: path rules only; used by the main process and its workers, no page bundles it
import { posix } from 'node:path'

/** What is known about the volumes of a Mac. Without `volumes`, no volume counts as local. */
interface NetworkMounts {
  network: string[]
  volumes: string[] | undefined
}

const MAX_MOUNTS = 200
const MAX_VOLUMES = 2000

const NT_PREFIX = /^[\\/]\?\?[\\/]/
const DEVICE_PREFIX = /^[\\/]{2}[?.](?:[\\/]|$)/
const SHARE = /^[\\/]{2}([^\\/]+)[\\/]+([^\\/]+)/
const AUTOMOUNT = /^\/(?:net|Network)\/[^/]+/
const AUTOMOUNT_MAC = /^\/(?:net|network)\/[^/]+/
const DATA_VOLUME = '/system/volumes/data'

/** The mounts that this process knows. A worker sets its own copy from the record that comes with its job. */
let mounts: string[] = []
let volumes: Set<string> | undefined
let unknownVolume: () => void = () => {}

export function setNetworkMounts(known: { network?: unknown; volumes?: unknown }): void {
  const points = Array.isArray(known.network) ? known.network : []
  mounts = points
    .filter((point): point is string => typeof point === 'string' && point.startsWith('/'))
    .map(macKey)
    .filter((key) => key !== '/')
    .slice(0, MAX_MOUNTS)
  volumes = Array.isArray(known.volumes)
    ? new Set(
        known.volumes
          .filter((name) => typeof name === 'string')
          .slice(0, MAX_VOLUMES)
          .map(foldName),
      )
    : undefined
}

export function knownNetworkMounts(): NetworkMounts {
  return { network: [...mounts], volumes: volumes && [...volumes] }
}

/** Sets the callback for each path that names an unknown volume. */
export function onUnknownMacVolume(callback: () => void): void {
  unknownVolume = callback
}

/**
 * Returns true when a path is on another network location than the folder. Opening it would make the system contact
 * another computer in the person's name. Pass `/` as the folder to check whether the path is on the network at all.
 */
export function networkPath(target: string, folder: string, platform: string): boolean {
  if (platform === 'win32') return onOtherShare(target, folder)
  if (platform === 'darwin') return onOtherMacMount(macKey(target), macKey(folder))
  const automount = AUTOMOUNT.exec(target)?.[0]
  return automount !== undefined && automount !== AUTOMOUNT.exec(folder)?.[0]
}

function onOtherShare(target: string, folder: string): boolean {
  if (NT_PREFIX.test(target)) return true
  if (!/^[\\/]{2}/.test(target)) return false
  if (DEVICE_PREFIX.test(target)) return true
  const share = shareOf(target)
  return share === undefined || share !== shareOf(folder)
}

/** Returns `server\share` for a network path, with ASCII letters in lower case. */
function shareOf(path: string): string | undefined {
  const [, server, share] = SHARE.exec(path) ?? []
  return server && share && `${server}\\${share}`.replace(/[A-Z]+/g, (capitals) => capitals.toLowerCase())
}

function onOtherMacMount(target: string, folder: string): boolean {
  const mount = mountOf(target)
  if (mount !== undefined) return mount !== mountOf(folder)
  const automount = AUTOMOUNT_MAC.exec(target)?.[0]
  return automount !== undefined && automount !== AUTOMOUNT_MAC.exec(folder)?.[0]
}

function mountOf(key: string): string | undefined {
  const mount = mounts.find((point) => key === point || key.startsWith(`${point}/`))
  if (mount !== undefined) return mount
  const name = /^\/volumes\/([^/]+)/.exec(key)?.[1]
  if (name === undefined || volumes?.has(name)) return undefined
  unknownVolume()
  return `/volumes/${name}`
}

function foldName(name: string): string {
  return name.normalize('NFC').toLowerCase()
}

/** Returns one key for all spellings of a path on a Mac, and for both paths of its data volume. */
function macKey(path: string): string {
  let key = posix.normalize(foldName(path))
  for (let i = 0; i < 4 && `${key}/`.startsWith(`${DATA_VOLUME}/`); i++) key = key.slice(DATA_VOLUME.length) || '/'
  return key.replace(/\/+$/, '') || '/'
}

import { type ExecFileOptionsWithStringEncoding, execFile } from 'node:child_process'
import { readdir } from 'node:fs/promises'
import { promisify } from 'node:util'
import { messageOf } from '../../shared/core/messageOf.ts'
import { onUnknownMacVolume, setNetworkMounts } from '../../shared/core/networkPath.ts'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'

const REFRESH_MS = 60_000
/** The shortest time between the starts of two reads, because paths on unknown volumes come in bursts. */
const MIN_GAP_MS = 1000

const CHILD: ExecFileOptionsWithStringEncoding = { encoding: 'utf8', timeout: 5000, windowsHide: true }
const MAX_MOUNT_OUTPUT = 1024 * 1024
const MAX_DRIVE_OUTPUT = 256 * 1024

const run = promisify(execFile)

/** The file systems that may lead to another computer, even if macOS calls them local. */
const NET_FS = /^(?:smbfs|afpfs|nfs|webdav|ftp|cifs|macfuse|osxfuse|osxfusefs|fusefs|fuse)$/

/** Returns the mount points in the output of `mount` that lead to other computers. */
export function parseNetworkMounts(text: string): string[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const [, point, list = ''] = /^.* on (\/.*) \(([^()]*)\)\s*$/.exec(line) ?? []
    const options = list.split(',').map((option) => option.trim().toLowerCase())
    const network = NET_FS.test(options[0] ?? '') || !options.includes('local')
    return point !== undefined && point !== '/' && network ? [point] : []
  })
}

/** Returns the letters, in capitals, of the drives that `net use` shows as folders of other computers. */
export function parseNetUse(text: string): string[] {
  const letters = text.split(/\r?\n/).flatMap((line) => /(?:^|\s)([A-Za-z]):\s+\\\\[^\\\s]/.exec(line)?.[1] ?? [])
  return [...new Set(letters.map((letter) => letter.toUpperCase()))]
}

interface MountSources {
  /** Returns the names under `/Volumes`, or nothing when they can't be listed. */
  volumes(): Promise<string[] | undefined>
  /** Returns the output of `mount`. Rejects when it can't be read. */
  table(): Promise<string>
  now?(): number
  defer?(task: () => void, delayMs: number): void
}

const diskSources: MountSources = {
  volumes: () => readdir('/Volumes').catch(() => undefined),
  table: async () => (await run('/sbin/mount', [], { ...CHILD, maxBuffer: MAX_MOUNT_OUTPUT })).stdout,
}

/**
 * Returns `read`, which reads the mounts now, and `request`, which schedules a read. Several requests share one read.
 */
export function mountWatcher(sources: MountSources): { read(): Promise<void>; request(): void } {
  const now = sources.now ?? steadyNow
  const defer = sources.defer ?? ((task, delayMs) => void setTimeout(task, delayMs).unref())
  let reading = false
  let again = false
  let scheduled = false
  let startedAt = Number.NEGATIVE_INFINITY

  const readTables = async () => {
    const volumes = await sources.volumes()
    const network = parseNetworkMounts(await sources.table())
    setNetworkMounts({ network, volumes })
    if (network.length > 0) log.info('montages réseau', network.length)
  }

  const read = async () => {
    if (reading) {
      again = true
      return
    }
    reading = true
    startedAt = now()
    await readTables().catch((error) => log.warn('montages réseau : table illisible', messageOf(error)))
    reading = false
    if (!again) return
    again = false
    request()
  }

  const request = () => {
    if (reading) {
      again = true
      return
    }
    if (scheduled) return
    scheduled = true
    const start = () => {
      scheduled = false
      void read()
    }
    defer(start, Math.max(0, startedAt + MIN_GAP_MS - now()))
  }
  return { read, request }
}

/** Keeps the list of network mounts up to date on macOS. */
export function watchNetworkMounts(platform: string): void {
  if (platform !== 'darwin') return
  const watcher = mountWatcher(diskSources)
  onUnknownMacVolume(watcher.request)
  void watcher.read()
  setInterval(() => void watcher.read(), REFRESH_MS).unref()
}

let drives: ReadonlySet<string> = new Set()

/** Returns the letters, in capitals, of the Windows drives that are folders of other computers. */
export function mappedNetworkDrives(): ReadonlySet<string> {
  return drives
}

async function readDrives(): Promise<void> {
  try {
    const { stdout } = await run(windowsSystemExe('net.exe'), ['use'], { ...CHILD, maxBuffer: MAX_DRIVE_OUTPUT })
    drives = new Set(parseNetUse(stdout))
  } catch (error) {
    log.warn('lecteurs réseau : `net use` illisible', messageOf(error))
  }
}

/** Keeps the set of mapped drives up to date on Windows. */
export function watchNetworkDrives(platform: string): void {
  if (platform !== 'win32') return
  void readDrives()
  setInterval(() => void readDrives(), REFRESH_MS).unref()
}

import { spawnSync } from 'node:child_process'
import { mkdirSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { deserialize, serialize } from 'node:v8'

/** The data that a second start passes to the first instance. */
export interface SecondStart {
  argv: string[]
  cwd: string
  data: unknown
}

/** The name of the socket. It is bound from inside its folder, because a socket's path must be short. */
const SOCKET = 'instance.sock'

/** Passes its input to the first instance and prints the answer. Exits with 0, or with 1 if no instance listens. */
const MESSENGER = `
const { connect } = require('node:net')
const socket = connect('./${SOCKET}')
socket.on('error', () => process.exit(1))
socket.on('data', (answer) => process.stdout.write(answer, () => process.exit(0)))
process.stdin.on('data', (chunk) => socket.write(chunk)).on('end', () => socket.end())
`

let server: Server | undefined

/** The address of this instance while it is shown, and the address of the instance that runs instead of it. */
export const shownAt: { here?: string; instead?: string } = {}

function inFolder<Result>(folder: string, work: () => Result): Result {
  const before = process.cwd()
  process.chdir(folder)
  try {
    return work()
  } finally {
    process.chdir(before)
  }
}

/** Creates the socket. Returns false if it already exists. `listen` binds at once, and only its events come later. */
function listen(folder: string, hear: (start: SecondStart) => void): boolean {
  const candidate = createServer({ allowHalfOpen: true }, (socket) => {
    const chunks: Buffer[] = []
    socket.on('error', () => {})
    socket.on('data', (chunk) => chunks.push(chunk))
    socket.on('end', () => {
      socket.end(`taken ${shownAt.here ?? ''}`)
      hear(deserialize(Buffer.concat(chunks)) as SecondStart)
    })
  })
  candidate.on('error', () => {})
  inFolder(folder, () => candidate.listen(`./${SOCKET}`))
  if (!candidate.listening) return false
  candidate.unref()
  server = candidate
  return true
}

/** Returns true for the first process with this folder. A later one passes its data to the first, and gets false. */
export function takeLock(folder: string, start: SecondStart, hear: (start: SecondStart) => void): boolean {
  mkdirSync(folder, { recursive: true })
  if (server || listen(folder, hear)) return true
  const { status, stdout } = spawnSync(process.execPath, ['-e', MESSENGER], {
    cwd: folder,
    input: serialize(start),
    timeout: 20_000,
  })
  if (status !== 1) {
    shownAt.instead = String(stdout).replace('taken ', '')
    return false
  }
  // The process that created the socket was killed.
  rmSync(join(folder, SOCKET), { force: true })
  return listen(folder, hear)
}

export function releaseLock(folder: string): void {
  if (!server) return
  server.close()
  server = undefined
  rmSync(join(folder, SOCKET), { force: true })
}

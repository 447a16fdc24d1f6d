import { spawnSync } from 'node:child_process'
import { mkdirSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { deserialize, serialize } from 'node:v8'

/** What a second start hands to the first. */
export interface SecondStart {
  argv: string[]
  cwd: string
  data: unknown
}

/** Short, and bound from inside the folder: a socket's path may have only some hundred letters. */
const SOCKET = 'instance.sock'

/** Writes the answer and ends with 0 when the first instance has taken the message, with 1 when nobody listens. */
const MESSENGER = `
const { connect } = require('node:net')
const socket = connect('./${SOCKET}')
socket.on('error', () => process.exit(1))
socket.on('data', (answer) => process.stdout.write(answer, () => process.exit(0)))
process.stdin.on('data', (chunk) => socket.write(chunk)).on('end', () => socket.end())
`

let server: Server | undefined

/** Where a person can see each instance: this one while it is shown, and the one that runs instead of it. */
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

/** Binding is done when `listen` returns; only its events come later. */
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

/** True for the first process on that folder. A later one hands over what it was started with, and gets false. */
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
  // The process that made the socket was killed.
  rmSync(join(folder, SOCKET), { force: true })
  return listen(folder, hear)
}

export function releaseLock(folder: string): void {
  if (!server) return
  server.close()
  server = undefined
  rmSync(join(folder, SOCKET), { force: true })
}

/** The first script of a utility process. It connects the application's script to the parent process, then runs it. */
import { EventEmitter } from 'node:events'
import { pathToFileURL } from 'node:url'

/** The port to the parent process. Messages wait until the script listens. */
class ParentPort extends EventEmitter {
  #waiting: unknown[] | undefined = []

  constructor() {
    super()
    process.on('message', (data) => {
      if (this.#waiting) this.#waiting.push(data)
      else this.emit('message', { data, ports: [] })
    })
    process.on('disconnect', () => process.exit())
    this.on('newListener', (name) => {
      if (name === 'message') setImmediate(() => this.#tellWaiting())
    })
  }

  #tellWaiting(): void {
    const waiting = this.#waiting ?? []
    this.#waiting = undefined
    for (const data of waiting) this.emit('message', { data, ports: [] })
  }

  postMessage(message: unknown): void {
    process.send?.(message)
  }
}

const [node = process.execPath, , script = '', ...args] = process.argv
process.argv = [node, script, ...args]
Object.defineProperty(process, 'parentPort', { value: new ParentPort() })
Object.defineProperty(process, 'type', { value: 'utility' })
await import(pathToFileURL(script).href)

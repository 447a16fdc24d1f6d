import { app } from '../app.ts'
import { copyAll } from '../clipboard.ts'
import { deskHost } from '../desk-host.ts'
import { raise } from '../events.ts'
import { pressGlobalShortcut } from '../global-shortcut.ts'
import { shownAt } from '../instance.ts'
import { powerMonitor } from '../power-monitor.ts'
import { mainFile } from '../start.ts'
import { system } from '../system.ts'
import { webContents } from '../web-contents.ts'
import type { Copied, DeskAct, DeskInput } from './model.ts'
import { openOther } from './others.ts'
import { takePicture } from './picture.ts'
import type { Desk } from './server.ts'
import { isShut, refused } from './surroundings.ts'

let desk: Promise<Desk> | undefined

/** Returns the desk's address. `before` is that of the previous instance, whose open pages continue with this one. */
async function address(before?: string): Promise<string> {
  // An instance that hands over to a running one exits before it is ready, and needs no desk.
  await app.whenReady()
  // Loaded on demand, because most starts in tests never show the desk.
  desk ??= import('./server.ts').then(({ serveDesk }) => serveDesk(deskHost, before))
  shownAt.here = (await desk).address
  return shownAt.here
}

/** The commands that the parent process can send to the application and its surroundings. */
const errands = {
  state: () => deskHost.state(),
  act: (act: DeskAct) => deskHost.act(act),
  async input(input: DeskInput): Promise<void> {
    if (!isShut(deskHost.state(), input)) await deskHost.input(input)
    // A release fails silently, because the press before it may have opened the question.
    else if (/^(press|key-down)$/.test(input.input)) throw new Error('A question is open on this window')
  },
  evaluate: (contents: number, expression: string) => deskHost.evaluate(contents, expression),
  address,
  picture: async () => takePicture(await address(), deskHost.state().size),
  network: (online: boolean) => system.set({ online }),
  colours: (dark: boolean) => system.set({ dark }),
  sleep: () => powerMonitor.emit('suspend'),
  wake: () => powerMonitor.emit('resume'),
  crash: (contents: number) => webContents.fromId(contents)?.forcefullyCrashRenderer(),
  shortcut: (accelerator: string) => pressGlobalShortcut(accelerator),
  refuse: (name: string, on: boolean) => void (on ? refused.add(name) : refused.delete(name)),
  openOther,
  copy: (copied: Copied) => copyAll(copied),
  openUrl: (url: string) => raise(app, 'open-url', {}, url),
  openFile: (path: string) => raise(app, 'open-file', {}, path),
  async call(name: string, args: unknown[]): Promise<unknown> {
    const act = (await mainFile.promise)[name]
    if (typeof act !== 'function') throw new Error(`The main file exports no ${name}`)
    return act(...args)
  },
}

export type Errands = typeof errands

export interface Errand {
  id: number
  name: keyof Errands
  args: unknown[]
}

export interface Report {
  id: number
  result?: unknown
  error?: string
}

/** The message that another instance was already running and has taken over the arguments of this one. */
export interface HandedOver {
  /** The address at which the other instance is shown, or empty if there is none. */
  instead: string
}

/** Handles the commands of the parent process, and exits when that process ends. */
export function attendParent(): void {
  process.on('message', async ({ id, name, args }: Errand) => {
    // Other messages belong to a test that has its own protocol with its main file.
    if (!Object.hasOwn(errands, name)) return
    const report: Report = { id }
    try {
      report.result = await (errands[name] as (...args: unknown[]) => unknown)(...args)
    } catch (error) {
      report.error = error instanceof Error ? error.message : String(error)
    }
    if (process.connected) process.send?.(report)
  })
  // The parent process has ended, so no process could stop this one any more.
  process.on('disconnect', () => process.exit(1))
  app.on('quit', () => {
    if (shownAt.instead !== undefined) process.send?.({ instead: shownAt.instead } satisfies HandedOver)
  })
  // With this listener the desk counts as watched, so an exit waits until the parent has closed an error box.
  deskHost.onChange(() => undefined)
  process.channel?.unref()
  process.send?.({ id: 0 } satisfies Report)
}

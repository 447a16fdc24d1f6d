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

/** A page that showed the instance before this one, at an address of its own, goes on with this one. */
async function address(before?: string): Promise<string> {
  // One that hands over to another instance and ends is shown nowhere.
  await app.whenReady()
  // Loaded with the first page that shows the desk: most starts in tests have none.
  desk ??= import('./server.ts').then(({ serveDesk }) => serveDesk(deskHost, before))
  shownAt.here = (await desk).address
  return shownAt.here
}

/** What the process that started the application may ask of its surroundings. */
const errands = {
  state: () => deskHost.state(),
  act: (act: DeskAct) => deskHost.act(act),
  async input(input: DeskInput): Promise<void> {
    if (!isShut(deskHost.state(), input)) await deskHost.input(input)
    // The press itself may have opened the question: its release goes nowhere, as on a system.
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

/** Another instance runs already, and has taken over what this one was started with. */
export interface HandedOver {
  /** Where it is shown; empty if it is nowhere. */
  instead: string
}

/** Serves the process that started this one, and ends with it. */
export function attendParent(): void {
  process.on('message', async ({ id, name, args }: Errand) => {
    // A test may talk with a main file of its own, in words of their own.
    if (!Object.hasOwn(errands, name)) return
    const report: Report = { id }
    try {
      report.result = await (errands[name] as (...args: unknown[]) => unknown)(...args)
    } catch (error) {
      report.error = error instanceof Error ? error.message : String(error)
    }
    if (process.connected) process.send?.(report)
  })
  // Whoever started the application was killed: nobody is left who could end it or answer it.
  process.on('disconnect', () => process.exit(1))
  app.on('quit', () => {
    if (shownAt.instead !== undefined) process.send?.({ instead: shownAt.instead } satisfies HandedOver)
  })
  // It sees all that is on the desk, as a page of the desk does.
  deskHost.onChange(() => undefined)
  process.channel?.unref()
  process.send?.({ id: 0 } satisfies Report)
}

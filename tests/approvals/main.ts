/** Runs the application and shows questions. The story calls `ask` with one of `ACTS`, or a question for the queue. */

import type { Application } from '../../src/main/application.ts'
import type { PermissionQuestion } from '../../src/main/approvals/approvalQueue.ts'
import { launch } from '../../src/main/launch.ts'
import { start } from '../../src/main/start.ts'
import type { MainWindow } from '../../src/main/windows/mainWindow.ts'
import type { ApprovalViewState } from '../../src/shared/approvals/kinds.ts'
import * as clock from '../clock.ts'

type Method = (...args: unknown[]) => unknown

let application: Application
/** The question on screen, with everything that a hostile page could know of it. */
let shown: ApprovalViewState | null = null
let armMs: number | undefined

export const { pass } = clock

/** Sets how long a question refuses a yes, for stories that must act before that time has passed. */
export function setArmMs(ms: number): void {
  armMs = ms
}

function spy(window: MainWindow): void {
  const show = window.showApproval.bind(window)
  window.showApproval = (state) => {
    shown = state
    show(state && armMs !== undefined && 'armMs' in state ? { ...state, armMs } : state)
  }
}

const ACTS: Record<string, (window: MainWindow, ...args: never[]) => unknown> = {
  permission: (window, request: PermissionQuestion) =>
    new Promise((resolve) => {
      const owner = window.siteContentsId ?? 0
      application.approvals.permission({ ...request, owner }, resolve)
    }),
  withdraw: (_window, connId: string) => application.approvals.dropConn(connId),
  reload: (window) => window.reload(false),
  /** Touches a button of the question. */
  touch: async (window, selector: string) => {
    const view = window.win.contentView.children.at(-1) as MainWindow['site']
    const contents = view.webContents as unknown as TouchablePage & MainWindow['site']['webContents']
    const place = `(({ x, y, width, height }) => ({ x: x + width / 2, y: y + height / 2 }))(
      document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect())`
    const touchPoints = [await contents.executeJavaScript(place)]
    contents.emit('input-event', {}, { type: 'touchStart' })
    await contents.page.ask('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
    // The answer may close the view before it has reported the end of the touch.
    await contents.page.ask('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] }).catch(() => {})
  },
  /** Runs code in a page of the window. `KEY` in the code is replaced by the key of the question on screen. */
  run: async (window, page: 'site' | 'title' | 'approval', code: string) => {
    const view = { site: window.site, title: window.title, approval: window.win.contentView.children.at(-1) }[page]
    const { webContents } = view as MainWindow['site']
    return webContents.executeJavaScript(code.replaceAll('KEY', JSON.stringify(shown?.key)))
  },
}

/** The part of the runtime that a touch needs. */
interface TouchablePage {
  page: { ask(method: string, params: object): Promise<unknown> }
}

function askIn(window: MainWindow | undefined, name: string, args: readonly unknown[]): unknown {
  if (!window) throw new Error('No window')
  const act = ACTS[name]
  if (act) return act(window, ...(args as never[]))
  const queue = application.approvals as unknown as Record<string, Method>
  const answer = queue[name]?.call(queue, { ...(args[0] as object), owner: window.siteContentsId })
  return name === 'shareAttach' ? (answer as { answer: Promise<boolean> }).answer : answer
}

export const ask = (name: string, ...args: unknown[]) => askIn(application.windows.current(), name, args)
export const askInFirst = (name: string, ...args: unknown[]) => askIn(application.windows.all[0], name, args)

launch((launched) => {
  application = start(launched)
  application.windows.all.forEach(spy)
})

/**
 * The application, and somebody who asks: a story posts `[name, ...args]` to the address in the log, and hears what came
 * of it. A name is one of `ACTS`, or else a question of the queue.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'

import type { PermissionQuestion } from '../../src/main/approvals/approvalQueue.ts'
import { launch } from '../../src/main/launch.ts'
import type { Slots } from '../../src/main/slots.ts'
import { start } from '../../src/main/start.ts'
import type { MainWindow } from '../../src/main/windows/mainWindow.ts'
import type { ApprovalViewState } from '../../src/shared/approval/kinds.ts'

type Method = (...args: unknown[]) => unknown

/** The question on screen, as a thief would know it at best. */
let shown: ApprovalViewState | null = null

function spy(window: MainWindow): void {
  const show = window.showApproval.bind(window)
  window.showApproval = (state) => {
    shown = state
    show(state)
  }
}

const ACTS: Record<string, (slots: Slots, window: MainWindow, ...args: never[]) => unknown> = {
  permission: ({ approvals }, window, request: PermissionQuestion) =>
    new Promise((resolve) => {
      const owner = window.siteContentsId ?? 0
      approvals?.permission({ ...request, owner }, resolve)
    }),
  withdraw: ({ approvals }, _window, connId: string) => approvals?.dropConn(connId),
  reload: (_slots, window) => window.reload(false),
  /** Runs code in a page of the window; `KEY` stands for the key of the question on screen. */
  run: async (_slots, window, page: 'site' | 'title' | 'approval', code: string) => {
    const view = { site: window.site, title: window.title, approval: window.win.contentView.children.at(-1) }[page]
    const { webContents } = view as MainWindow['site']
    return webContents.executeJavaScript(code.replaceAll('KEY', JSON.stringify(shown?.key)))
  },
}

async function call(slots: Slots, window = slots.windows.current(), name = '', ...args: unknown[]): Promise<unknown> {
  if (!window) throw new Error('No window')
  if (name === 'inFirst') return call(slots, slots.windows.all[0], ...(args as [string]))
  const act = ACTS[name]
  if (act) return act(slots, window, ...(args as never[]))
  const queue = slots.approvals as unknown as Record<string, Method>
  const answer = queue[name]?.call(queue, { ...(args[0] as object), owner: window.siteContentsId })
  return name === 'shareAttach' ? (answer as { answer: Promise<boolean> }).answer : answer
}

launch((launched) => {
  const slots = start(launched)
  slots.windows.all.forEach(spy)
  const server = createServer(async (request, response) => {
    try {
      const [name, ...args] = (await json(request)) as [string, ...unknown[]]
      response.end(JSON.stringify({ answer: await call(slots, undefined, name, ...args) }))
    } catch (error) {
      response.writeHead(500).end(String(error))
    }
  })
  server.listen(0, '127.0.0.1', () => console.log(`questions: ${(server.address() as AddressInfo).port}`))
  server.unref()
})

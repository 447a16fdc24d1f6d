import type { Clipboard } from 'electron'
import { browser } from './chromium/browser.ts'
import { runAt } from './chromium/fetcher.ts'
import { defaultUserAgent } from './user-agent.ts'

const ORIGIN = 'https://clipboard.invalid'
const PERMISSIONS = ['clipboardReadWrite', 'clipboardSanitizedWrite']

let context: Promise<string> | undefined

async function createContext(): Promise<string> {
  const { browserContextId } = await browser.ask<{ browserContextId: string }>('Target.createBrowserContext', {
    disposeOnDetach: true,
  })
  await browser.ask('Browser.grantPermissions', { origin: ORIGIN, permissions: PERMISSIONS, browserContextId })
  return browserContextId
}

/** The browser has one clipboard for all its pages: a hidden one that may use it does so for the application. */
async function use<Result>(run: (...args: never[]) => Promise<Result>, ...args: unknown[]): Promise<Result> {
  context ??= createContext()
  return runAt(await context, defaultUserAgent(), `${ORIGIN}/`, run, ...args)
}

export const clipboard = {
  writeText: (text: string) => use((words: string) => navigator.clipboard.writeText(words), text),
  readText: () => use(() => navigator.clipboard.readText()),
} satisfies Partial<Clipboard>

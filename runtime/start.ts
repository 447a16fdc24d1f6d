import { createRequire } from 'node:module'
import { release } from 'node:os'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app } from './app.ts'
import './input.ts'
import { browser } from './chromium/browser.ts'
import { watchRequests } from './chromium/requests.ts'
import { hearDownload } from './downloads.ts'
import { originOf } from './frames.ts'
import { fromChromium } from './protocol.ts'
import { sessionOfContext } from './session.ts'
import { systemLanguages } from './system.ts'
import { chromiumVersion } from './user-agent.ts'
import { contentsOfPage } from './web-contents.ts'
import { resourceTypeOf } from './web-request.ts'

/** Adds the members that Electron's `process` has and Node's lacks. */
function completeProcess(root: string): void {
  const { version } = createRequire(import.meta.url)('electron/package.json') as { version: string }
  const versions = Object.defineProperty({ ...process.versions, electron: version }, 'chrome', {
    get: chromiumVersion,
    enumerable: true,
  })
  Object.defineProperty(process, 'versions', { value: versions })
  // An installed application is inside its resources folder. In development, the folder is inside the application.
  Object.defineProperty(process, 'resourcesPath', { value: app.isPackaged ? dirname(root) : join(root, 'resources') })
  Object.defineProperty(process, 'type', { value: 'browser' })
  Object.defineProperty(process, 'getSystemVersion', { value: release })
}

function startBrowser(): void {
  browser.onLost = (reason) => {
    console.error(reason)
    process.exit(1)
  }
  watchRequests(async (sender, paused) => {
    const { request } = paused
    const url = fromChromium(request.url)
    const contents = 'page' in sender ? contentsOfPage(sender.page) : undefined
    const session = 'page' in sender ? contents?.session : await sessionOfContext(sender.context)
    const { method } = request
    const isMainFrame = 'page' in sender && sender.page.main?.id === paused.frameId
    const resourceType = resourceTypeOf(paused.resourceType, isMainFrame)
    const isDocument = paused.resourceType === 'Document'
    const details = {
      url,
      method,
      resourceType,
      referrer: request.headers.Referer ?? '',
      ...(!isDocument && {
        initiatorOrigin: originOf('page' in sender ? sender.page.addressIn(paused.frameId) : sender.url),
      }),
      ...(contents && { webContentsId: contents.id }),
    }
    if (!(await session?.webRequest.allows(details))) return 'refused'
    const handler = session?.schemes.get(url.slice(0, url.indexOf(':')))
    if (!handler) return undefined
    const body = request.postData === undefined ? null : request.postData
    return handler(new Request(url, { method, headers: request.headers, body }))
  }, hearDownload)
  browser.start({ profile: join(app.getPath('sessionData'), 'Chromium'), languages: systemLanguages() })
}

/** Resolves with the exports of the main file when it has run. */
export const mainFile = Promise.withResolvers<Record<string, unknown>>()

/** Runs the application's main file, then makes the application ready. The process runs until the application quits. */
export async function start(file: string): Promise<void> {
  setInterval(() => {}, 2 ** 30)
  app.begin(file)
  completeProcess(app.getAppPath())
  process.on('uncaughtException', (error) => {
    // An application with its own listener handles these errors itself.
    if (process.listenerCount('uncaughtException') === 1) console.error('Uncaught exception:', error)
  })
  // The session ends, or the person pressed Ctrl+C in a terminal. The second signal exits without a question.
  let asked = false
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (asked) process.exit(1)
      asked = true
      app.quit()
    })
  }
  const main = await import(pathToFileURL(file).href).catch((error) => {
    // Without an application, nothing would ever end this process.
    console.error(error)
    return process.exit(1)
  })
  mainFile.resolve(main)
  app.becomeReady(startBrowser)
}

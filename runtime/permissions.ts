import { browser } from './chromium/browser.ts'
import type { PageFrame } from './chromium/frame.ts'
import { originOf } from './frames.ts'
import type { WebContents } from './web-contents.ts'

/** Chromium's names of the permissions that it must grant as well. It allows all others to every page. */
const NATIVE: Record<string, string> = {
  audio: 'microphone',
  video: 'camera',
  'clipboard-sanitized-write': 'clipboard-write',
}

interface Wanted {
  permission: string
  types: ('audio' | 'video')[]
  looksUp: boolean
}

/** Asks the application's handlers. Without a handler, the permission is granted, as in Electron. */
export async function decidePermission(
  contents: WebContents,
  frame: PageFrame,
  { permission, types, looksUp }: Wanted,
): Promise<boolean> {
  const { permissionCheck, permissionRequest, context } = contents.session
  const origin = originOf(frame.url)
  const details = { requestingUrl: frame.url, isMainFrame: !frame.parent, securityOrigin: `${origin}/` }
  if (looksUp) {
    // As in Electron, the state of notifications is queried without a page, and then no frame counts as the main one.
    const page = permission === 'notifications' ? null : contents
    const isMainFrame = page !== null && details.isMainFrame
    const more = { ...details, isMainFrame, mediaType: types[0] ?? 'unknown' } as const
    return permissionCheck?.(page, permission, `${origin}/`, more) ?? true
  }
  const allowed =
    !permissionRequest ||
    (await new Promise<boolean>((answer) => {
      permissionRequest(contents, permission, answer, { ...details, mediaTypes: types })
    }))
  const names = [permission, ...types].map((name) => NATIVE[name]).filter((name) => name !== undefined)
  for (const name of allowed ? names : []) {
    const setting = { permission: { name }, setting: 'granted', origin, browserContextId: await context }
    await browser.ask('Browser.setPermission', setting)
  }
  return allowed
}

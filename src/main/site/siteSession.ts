import { type Session, systemPreferences, type WebContents } from 'electron'

import type { MediaDevice } from '../../shared/core/settings.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { buildUserAgent } from '../../shared/site/userAgent.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { log } from '../core/log.ts'
import { type DownloadOptions, Downloads } from './downloads.ts'
import { RequestFilter } from './requestFilter.ts'
import { type ScreenShareOptions, ScreenShares } from './screenShares.ts'

export interface SiteSessionOptions extends DownloadOptions, ScreenShareOptions {
  readonly lang: Lang
  readonly appVersion: string
  readonly allowedOrigins: readonly string[]
  notificationsOn(): boolean
  /** Only the window of the agent's sign-in, which returns to a port of this computer. */
  mayReachLoopback(contents: WebContents): boolean
  /** What the person answered for that device; null before they were asked. */
  remembered(device: MediaDevice): boolean | null
  /** Asks the person once for all of them, and keeps the answer. */
  ask(devices: readonly MediaDevice[], contents: WebContents): Promise<boolean>
  recentGesture(contents: WebContents): boolean
}

/** All that the site may ever have; what is in neither list is refused. */
const GRANTED: ReadonlySet<string> = new Set([
  'notifications',
  'media',
  'clipboard-sanitized-write',
  'fullscreen',
  'speaker-selection',
])
const LOOPBACK: ReadonlySet<string> = new Set(['local-network-access', 'loopback-network', 'local-network'])

const DEVICES: Readonly<Record<string, MediaDevice>> = { audio: 'microphone', video: 'camera' }

/** Sets what the site's pages may do. Called once, before any of them exists: the platform grants what nobody refuses. */
export function setupSiteSession(session: Session, options: SiteSessionOptions): void {
  session.setUserAgent(buildUserAgent(session.getUserAgent(), options.appVersion))
  const filter = new RequestFilter(session, options.allowedOrigins)
  const shares = new ScreenShares(options, filter)
  checkPermissions(session, options)
  answerPermissions(session, options, shares)
  session.setDevicePermissionHandler(() => false)
  filter.start()
  shares.start(session)
  new Downloads(options).start(session)
  if (process.platform !== 'darwin') chooseSpellChecker(session, options.lang)
}

/** What a page learns when it looks up a permission; nobody is asked anything. */
function checkPermissions(session: Session, options: SiteSessionOptions): void {
  const { allowedOrigins, notificationsOn, mayReachLoopback, remembered, recentGesture } = options
  session.setPermissionCheckHandler((contents, permission, origin, { isMainFrame, mediaType }) => {
    // Notifications are looked up without a page, and then no frame of one is meant.
    const isFrame = contents !== null && !isMainFrame
    if (isFrame || !isAppUrl(origin, allowedOrigins)) return false
    if (LOOPBACK.has(permission)) return contents !== null && mayReachLoopback(contents)
    if (permission === 'media') {
      const device = DEVICES[mediaType ?? '']
      return (device ? [device] : Object.values(DEVICES)).every((one) => remembered(one) === true)
    }
    if (permission === 'clipboard-sanitized-write') return contents !== null && recentGesture(contents)
    if (permission === 'notifications') return notificationsOn()
    return GRANTED.has(permission)
  })
}

/** What a page gets when it asks for it. */
function answerPermissions(session: Session, options: SiteSessionOptions, shares: ScreenShares): void {
  const { allowedOrigins, notificationsOn, mayReachLoopback, recentGesture } = options
  session.setPermissionRequestHandler((contents, permission, answer, details) => {
    const isSite = details.isMainFrame && isAppUrl(details.requestingUrl || contents.getURL(), allowedOrigins)
    const types = ('mediaTypes' in details ? details.mediaTypes : undefined) ?? []
    if (LOOPBACK.has(permission)) answer(isSite && mayReachLoopback(contents))
    else if (isSite && permission === 'display-capture') shares.decide(contents, types.includes('audio'), answer)
    else if (!isSite || !GRANTED.has(permission)) {
      log.info('permission refusée', permission)
      answer(false)
    } else if (permission === 'media') mayUseMedia(types, contents, options).then(answer, () => answer(false))
    else if (permission === 'clipboard-sanitized-write') answer(recentGesture(contents))
    else answer(permission !== 'notifications' || notificationsOn())
  })
}

async function mayUseMedia(
  types: readonly string[],
  contents: WebContents,
  { remembered, ask }: SiteSessionOptions,
): Promise<boolean> {
  const devices = types.map((type) => DEVICES[type]).filter((device) => device !== undefined)
  if (devices.length === 0 || devices.length < types.length) return false
  if (devices.some((device) => remembered(device) === false)) return false
  const unanswered = devices.filter((device) => remembered(device) === null)
  if (unanswered.length > 0 && !(await ask(unanswered, contents))) return false
  return askMacMedia(devices)
}

/** macOS asks for itself the first time. What it refused before it does not ask again: the page then gets silence. */
async function askMacMedia(devices: readonly MediaDevice[]): Promise<boolean> {
  if (process.platform !== 'darwin') return true
  for (const device of devices) {
    if (systemPreferences.getMediaAccessStatus(device) !== 'not-determined') continue
    if (!(await systemPreferences.askForMediaAccess(device))) return false
  }
  return true
}

/** French and English, the language of the interface first. */
function chooseSpellChecker(session: Session, lang: Lang): void {
  const offered = session.availableSpellCheckerLanguages
  const pick = (names: readonly string[]) =>
    offered.length === 0 ? names[0] : names.find((name) => offered.includes(name))
  const french = pick(['fr-FR', 'fr'])
  const english = pick(['en-US', 'en-GB', 'en'])
  const languages = lang === 'fr' ? [french, english] : [english, french]
  try {
    session.setSpellCheckerLanguages(languages.filter((name) => name !== undefined))
  } catch (error) {
    log.warn('correcteur orthographique', error)
  }
}

/*
 * Configures the session that the site's pages run in, above all what they may do. Permission
 * checks get an immediate answer from the settings and recent gestures, while requests may wait
 * for the person or for macOS. Both start by requiring the main frame and an allowed origin,
 * except that a check without a page is judged by its origin alone. Screen capture goes to
 * `ScreenShares`, which holds and releases pages in the same `RequestFilter` that is started here.
 */
import { type Session, systemPreferences, type WebContents } from 'electron'

import type { MediaDevice } from '../../shared/core/settings.ts'
import { isAppUrl } from '../../shared/site/urls.ts'
import { buildUserAgent } from '../../shared/site/userAgent.ts'
import type { Lang } from '../../shared/texts/language.ts'
import type { DevicePermissions } from '../app/devicePermissions.ts'
import type { Gestures } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import type { AuthorizeWindow } from './authorizeWindow.ts'
import { type DownloadOptions, Downloads } from './downloads.ts'
import { RequestFilter } from './requestFilter.ts'
import { type ScreenShareOptions, ScreenShares } from './screenShares.ts'

export interface SiteSessionOptions extends DownloadOptions, ScreenShareOptions {
  readonly lang: Lang
  readonly appVersion: string
  readonly allowedOrigins: readonly string[]
  readonly authorizeWindow: Pick<AuthorizeWindow, 'portOf'>
  /**
   * Wider than in `ScreenShareOptions`: requests for the microphone or camera also need `ask`.
   */
  readonly devicePermissions: Pick<DevicePermissions, 'ask' | 'takeShareGesture'>
  readonly gestures: Pick<Gestures, 'recent'>
}

/** The permissions that a page of the site can get. `LOOPBACK` and screen sharing have rules of their own. */
const GRANTED: ReadonlySet<string> = new Set([
  'notifications',
  'media',
  'clipboard-sanitized-write',
  'fullscreen',
  'speaker-selection',
])
const LOOPBACK: ReadonlySet<string> = new Set(['local-network-access', 'loopback-network', 'local-network'])

/**
 * Translates Chromium's media types to the names used in the settings. A type that is missing here
 * gives undefined, and `mayUseMedia` then refuses the request.
 */
const DEVICES: Readonly<Record<string, MediaDevice>> = { audio: 'microphone', video: 'camera' }

/** Sets up the permissions of the site's pages. Must run before the first page: Electron grants all by default. */
export function setupSiteSession(session: Session, options: SiteSessionOptions): void {
  session.setUserAgent(buildUserAgent(session.getUserAgent(), options.appVersion))
  const filter = new RequestFilter(session, options.allowedOrigins)
  const shares = new ScreenShares(options, filter)
  checkPermissions(session, options)
  answerPermissions(session, options, shares)
  // Refuses every device that a page could reach through WebHID, Web Serial or WebUSB.
  session.setDevicePermissionHandler(() => false)
  filter.start()
  shares.start(session)
  new Downloads(options).start(session)
  // Skipped on macOS, where the system's spell checker detects the language itself.
  if (process.platform !== 'darwin') chooseSpellChecker(session, options.lang)
}

/** Whether the page may connect to this computer. Only the agent's sign-in needs that, to return to a local port. */
function mayReachLoopback({ id }: WebContents, { authorizeWindow }: SiteSessionOptions): boolean {
  return authorizeWindow.portOf(id) !== undefined
}

/** Answers permission checks. They never ask the person. */
function checkPermissions(session: Session, options: SiteSessionOptions): void {
  const { allowedOrigins, gestures, settings } = options
  session.setPermissionCheckHandler((contents, permission, origin, { isMainFrame, mediaType }) => {
    // Chromium checks notifications without a page, and `isMainFrame` means nothing then.
    const isFrame = contents !== null && !isMainFrame
    if (isFrame || !isAppUrl(origin, allowedOrigins)) return false
    if (LOOPBACK.has(permission)) return contents !== null && mayReachLoopback(contents, options)
    if (permission === 'media') {
      // Without a known type, the check covers both devices. With the microphone allowed and the
      // camera unanswered, "audio" passes but an unknown type fails.
      const device = DEVICES[mediaType ?? '']
      const { sitePermissions } = settings.get()
      // Only an explicit yes passes. A device that is still unanswered fails the check, though a
      // request for it can still ask the person.
      return (device ? [device] : Object.values(DEVICES)).every((one) => sitePermissions[one] === true)
    }
    if (permission === 'clipboard-sanitized-write') return contents !== null && gestures.recent(contents.id)
    if (permission === 'notifications') return settings.get().notifications
    return GRANTED.has(permission)
  })
}

/** Answers permission requests. */
function answerPermissions(session: Session, options: SiteSessionOptions, shares: ScreenShares): void {
  const { allowedOrigins, gestures, settings } = options
  session.setPermissionRequestHandler((contents, permission, answer, details) => {
    // If the request names no address, the page's current one is judged instead.
    const isSite = details.isMainFrame && isAppUrl(details.requestingUrl || contents.getURL(), allowedOrigins)
    const types = ('mediaTypes' in details ? details.mediaTypes : undefined) ?? []
    // These two cases must precede the test of `GRANTED`: the set doesn't contain them, so it
    // would refuse them. A failure in `mayUseMedia` is answered with a refusal, so that the page
    // isn't left waiting.
    if (LOOPBACK.has(permission)) answer(isSite && mayReachLoopback(contents, options))
    else if (isSite && permission === 'display-capture') shares.decide(contents, types.includes('audio'), answer)
    else if (!isSite || !GRANTED.has(permission)) {
      log.info('permission refusée', permission)
      answer(false)
    } else if (permission === 'media') mayUseMedia(types, contents, options).then(answer, () => answer(false))
    else if (permission === 'clipboard-sanitized-write') answer(gestures.recent(contents.id))
    else answer(permission !== 'notifications' || settings.get().notifications)
  })
}

async function mayUseMedia(
  types: readonly string[],
  contents: WebContents,
  { devicePermissions, settings }: SiteSessionOptions,
): Promise<boolean> {
  const devices = types.map((type) => DEVICES[type]).filter((device) => device !== undefined)
  // Unknown types were filtered out above, so a shorter list means that the page wants something
  // unknown. The whole request is then refused, not just that part.
  if (devices.length === 0 || devices.length < types.length) return false
  const { sitePermissions } = settings.get()
  // An earlier no to one device refuses the whole request, without asking again.
  if (devices.some((device) => sitePermissions[device] === false)) return false
  // The person is asked only about what is still open: with the microphone allowed and the camera
  // null, only about the camera.
  const unanswered = devices.filter((device) => sitePermissions[device] === null)
  if (unanswered.length > 0 && !(await devicePermissions.ask(unanswered, contents.id))) return false
  return askMacMedia(devices)
}

/** Asks for access on macOS, where the system asks once per device. After an earlier refusal, the page gets silence. */
async function askMacMedia(devices: readonly MediaDevice[]): Promise<boolean> {
  if (process.platform !== 'darwin') return true
  for (const device of devices) {
    // Only an undecided device leads to a question. One that was refused earlier is skipped too,
    // so it doesn't make this function return false.
    if (systemPreferences.getMediaAccessStatus(device) !== 'not-determined') continue
    if (!(await systemPreferences.askForMediaAccess(device))) return false
  }
  return true
}

/** Turns on spell checking for French and English, starting with the language of the interface. */
function chooseSpellChecker(session: Session, lang: Lang): void {
  const offered = session.availableSpellCheckerLanguages
  // Returns the first name that the session offers. If only "en-GB" is offered, English gives
  // "en-GB" and French gives undefined. With an empty list there is nothing to compare, so the
  // first name is tried.
  const pick = (names: readonly string[]) =>
    offered.length === 0 ? names[0] : names.find((name) => offered.includes(name))
  const french = pick(['fr-FR', 'fr'])
  const english = pick(['en-US', 'en-GB', 'en'])
  const languages = lang === 'fr' ? [french, english] : [english, french]
  try {
    // Electron throws on a language that it doesn't support. The error is only logged, so the
    // session works without this choice.
    session.setSpellCheckerLanguages(languages.filter((name) => name !== undefined))
  } catch (error) {
    log.warn('correcteur orthographique', error)
  }
}

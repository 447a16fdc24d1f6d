import { release } from '../../release.config.ts'

/** The constants of this release. Bridge scripts are compiled with this file too, so it knows no platform. */

export const APP_ID = release.appId
export const PRODUCT_NAME = release.productName
export const PUBLISHER = release.publisher
export const PROTOCOL = release.protocol
export const HELP_URL = release.helpUrl
/** What to do when the system keeps the application from something. */
export const KIVO_DESKTOP_TROUBLESHOOTING_URL = new URL('/kivo-desktop/depannage', HELP_URL).href
export const WHATS_NEW_URL = release.whatsNewUrl
/** Named in texts, so only the host. */
export const DOWNLOAD_HOST = new URL(release.downloadUrl).host
/** The server that Kivo CLI is downloaded from: on the host that people are told. */
export const KIVO_DL_BASE = new URL('/kivo-cli', release.downloadUrl).href
export const GIT_HOST = 'git-scm.com'
export const GIT_PAGE = `https://${GIT_HOST}/downloads`
export const GIT_PAGE_WINDOWS = `${GIT_PAGE}/win`
export const CONTACT_EMAIL = release.contactEmail
export const DESKTOP_SETTINGS_PATH = '/settings/desktop'

export const PROD_ORIGIN = new URL(release.siteUrl).origin
export const STAGING_ORIGIN = new URL(release.stagingUrl).origin
export const LOCAL_DEV_ORIGIN = 'http://localhost:5173'

export const UPDATE_URL = release.updateUrl
export const UPDATE_INTERVAL_MS = release.updateIntervalHours * 3_600_000

/** Stands in the user agent of the site's session, followed by "/" and the version. */
export const UA_TOKEN = 'KivoDesktop'
export const TITLE_BAR_HEIGHT = 36

export const SHELL_SCHEME = 'kivoai-shell'
export const SHELL_ORIGIN = `${SHELL_SCHEME}://app`
export const OCR_SCHEME = 'kivoai-ocr'
export const OCR_ORIGIN = `${OCR_SCHEME}://app`

export const SITE_PARTITION = 'persist:kivoai'
export const SHELL_PARTITION = 'kivoai-shell'
export const OCR_PARTITION = 'kivoai-ocr'

export const AUTH_SESSION_TIMEOUT_MS = 20 * 60_000

import { release } from '../../release.config.ts'

/** The constants of this release. Bridge scripts in pages import this file, so it may not use Node.js or Electron. */

export const APP_ID = release.appId
export const PRODUCT_NAME = release.productName
export const PUBLISHER = release.publisher
export const PROTOCOL = release.protocol
export const HELP_URL = release.helpUrl
/** The help page about problems that the operating system's restrictions cause. */
export const KIVO_DESKTOP_TROUBLESHOOTING_URL = new URL('/kivo-desktop/depannage', HELP_URL).href
export const WHATS_NEW_URL = release.whatsNewUrl
/** The texts name only the host, not the full address. */
export const DOWNLOAD_HOST = new URL(release.downloadUrl).host
/** The download server of Kivo CLI. It is on `DOWNLOAD_HOST`, the host that the texts name. */
export const KIVO_DL_BASE = new URL('/kivo-cli', release.downloadUrl).href
export const GIT_HOST = 'git-scm.com'
export const GIT_PAGE = `https://${GIT_HOST}/downloads`
export const GIT_PAGE_WINDOWS = `${GIT_PAGE}/win`
export const CONTACT_EMAIL = release.contactEmail
export const DESKTOP_SETTINGS_PATH = '/settings/desktop'
export const SIGN_IN_PATH = '/auth'

export const PROD_ORIGIN = new URL(release.siteUrl).origin
export const STAGING_ORIGIN = new URL(release.stagingUrl).origin
export const LOCAL_DEV_ORIGIN = 'http://localhost:5173'

export const UPDATE_URL = release.updateUrl
export const UPDATE_INTERVAL_MS = release.updateIntervalHours * 3_600_000

/** The name of the application in the user agent of the site's session. "/" and the version follow it. */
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

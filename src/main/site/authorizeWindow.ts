import { type BaseWindow, BrowserWindow, type Session } from 'electron'
import { isAppUrl, loopbackCallbackPort } from '../../shared/site/urls.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import { log, safeUrl } from '../core/log.ts'
import { showWithFirstDocument } from './firstDocument.ts'

const SIGN_IN_PATH = '/cli-login'

export interface AuthorizeWindowDeps {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devtools: boolean
  readonly siteSession: Session
  readonly icon: string | undefined
  parent(): BaseWindow | undefined
  /** The person closed the window, and so gave up. */
  onGivenUp(): void
}

/** The window in which the person links the agent to their account. There is one at most. */
export class AuthorizeWindow {
  readonly #deps: AuthorizeWindowDeps
  #window: BrowserWindow | undefined
  readonly #ports = new Map<number, number>()

  constructor(deps: AuthorizeWindowDeps) {
    this.#deps = deps
  }

  /** Where the sign-in in that page returns to on this computer. No other page may reach a port here. */
  portOf(page: number): number | undefined {
    return this.#ports.get(page)
  }

  /** Opens the address that the agent's sign-in asks for, in place of an earlier one. */
  open(address: string): void {
    const { allowedOrigins, onGivenUp } = this.#deps
    const url = URL.parse(address)
    if (!url) return
    const port = loopbackCallbackPort(address)
    if (!isAppUrl(address, allowedOrigins) || url.pathname !== SIGN_IN_PATH || port === undefined) {
      log.warn('Kivo CLI : page d’autorisation refusée', safeUrl(address))
      return
    }
    this.close()
    const window = this.#create()
    const { id } = window.webContents
    this.#window = window
    this.#ports.set(id, port)
    showWithFirstDocument(window)
    window.once('closed', () => {
      this.#ports.delete(id)
      if (this.#window !== window) return
      this.#window = undefined
      onGivenUp()
    })
    window.loadURL(address).catch(() => {})
  }

  #create(): BrowserWindow {
    const { lang, devtools, siteSession, icon, parent } = this.#deps
    const owner = parent()
    return new BrowserWindow({
      width: 520,
      height: 720,
      title: t(lang, 'code.authorizeTitle'),
      autoHideMenuBar: true,
      show: false,
      ...(icon && { icon }),
      ...(owner && { parent: owner }),
      webPreferences: {
        session: siteSession,
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        spellcheck: false,
        devTools: devtools,
      },
    })
  }

  /** The sign-in goes on or has ended: only a window that is still the one for it gives up by closing. */
  close(): void {
    const window = this.#window
    this.#window = undefined
    // Its page has no say in that: a guard of its own would leave it open, with its way to this computer.
    if (window && !window.isDestroyed()) window.destroy()
  }
}

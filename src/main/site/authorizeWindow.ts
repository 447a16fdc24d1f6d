import { BrowserWindow, type Session } from 'electron'
import { isAppUrl, loopbackCallbackPort } from '../../shared/site/urls.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { KivoLogin } from '../agent/kivoLogin.ts'
import { log, safeUrl } from '../core/log.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import type { WindowRegistry } from '../windows/registry.ts'
import { showWithFirstDocument } from './firstDocument.ts'

const SIGN_IN_PATH = '/cli-login'

export interface AuthorizeWindowDeps {
  readonly lang: Lang
  readonly allowedOrigins: readonly string[]
  readonly devtools: boolean
  readonly siteSession: Session
  readonly icon: string | undefined
  readonly kivoLogin: Pick<KivoLogin, 'cancel'>
  readonly windows: Pick<WindowRegistry<MainWindow>, 'current'>
}

/** The window in which the person links the agent to their account. Only one exists at a time. */
export class AuthorizeWindow {
  readonly #deps: AuthorizeWindowDeps
  #window: BrowserWindow | undefined
  readonly #ports = new Map<number, number>()

  constructor(deps: AuthorizeWindowDeps) {
    this.#deps = deps
  }

  /** Returns the local port to which the page's sign-in redirects. Other pages may reach no port of this computer. */
  portOf(page: number): number | undefined {
    return this.#ports.get(page)
  }

  /** Opens the address that the agent's sign-in requests. Closes the window of an earlier one. */
  open(address: string): void {
    const { allowedOrigins, kivoLogin } = this.#deps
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
      // The person closed the window, which cancels the sign-in.
      kivoLogin.cancel()
    })
    window.loadURL(address).catch(() => {})
  }

  #create(): BrowserWindow {
    const { lang, devtools, siteSession, icon, windows } = this.#deps
    const owner = windows.current()?.win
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

  /** Closes the window without cancelling the sign-in. */
  close(): void {
    const window = this.#window
    this.#window = undefined
    // `close()` could be blocked by the page, which would then keep its access to a port of this computer.
    if (window && !window.isDestroyed()) window.destroy()
  }
}

import type { MediaDevice } from '../../shared/core/settings.ts'
import { t } from '../../shared/texts/messages.ts'
import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { confirmOptions } from '../core/native.ts'
import { steadyNow } from '../core/steadyClock.ts'

/** How long after allowing the microphone or the camera a page may share the screen without another click. */
const SHARE_AFTER_MIC_MS = 5000

/** Asks the person whether the site may use the microphone or the camera, and stores the answer. */
export class DevicePermissions {
  readonly #application: Application
  /** The pending questions, by their devices. */
  readonly #open = new Map<string, Promise<boolean>>()
  /** When the person last allowed a device, for each page. */
  readonly #allowedAt = new Map<number, number>()

  constructor(application: Application) {
    this.#application = application
  }

  /** Asks for the devices. Concurrent requests for the same devices share one question. */
  ask(devices: readonly MediaDevice[], owner: number): Promise<boolean> {
    const key = [...new Set(devices)].sort().join('+')
    const running = this.#open.get(key)
    if (running) return running
    const answer = this.#ask(key, devices, owner).finally(() => this.#open.delete(key))
    this.#open.set(key, answer)
    return answer
  }

  /** Returns true once after the person clicked in the page, or allowed it the microphone or the camera. */
  takeShareGesture(owner: number): boolean {
    if (this.#application.gestures.takePointer(owner, 'share')) return true
    const at = this.#allowedAt.get(owner)
    this.#allowedAt.delete(owner)
    return at !== undefined && steadyNow() - at <= SHARE_AFTER_MIC_MS
  }

  async #ask(key: string, devices: readonly MediaDevice[], owner: number): Promise<boolean> {
    const { context, menus, pages, platform } = this.#application
    const { lang, settings } = context
    const camera = devices.includes('camera')
    const both = camera && devices.includes('microphone')
    const question = confirmOptions(
      t(lang, both ? 'permission.micCamTitle' : camera ? 'permission.camTitle' : 'permission.micTitle'),
      t(lang, 'permission.body'),
      t(lang, 'permission.allow'),
      t(lang, 'permission.deny'),
    )
    const allowed = (await platform.showQuestion(pages.windowFor(owner), question)) === 0
    const answers = Object.fromEntries(devices.map((device) => [device, allowed]))
    settings.set('sitePermissions', { ...settings.get().sitePermissions, ...answers }, { quiet: true })
    menus.refresh()
    if (allowed) this.#allowedAt.set(owner, steadyNow())
    log.info('autorisation du site', key, allowed ? 'accordée' : 'refusée')
    return allowed
  }
}

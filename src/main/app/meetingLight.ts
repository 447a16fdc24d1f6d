import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { RecordingLight } from '../../shared/windows/localPage.ts'
import { log } from '../core/log.ts'
import type { MainWindow } from '../windows/mainWindow.ts'
import type { Badge } from './badge.ts'

type LitWindow = Pick<MainWindow, 'win'> & { readonly strip: Pick<MainWindow['strip'], 'setRecording'> }

export interface MeetingLightDeps {
  readonly lang: Lang
  /** Notifies the tray, which draws its own icon for the light. */
  tellTray(light: RecordingLight | null): void
  windows(): readonly LitWindow[]
  readonly badge: Pick<Badge, 'refresh'>
  /** Shows the recording dot on the window's taskbar button. Returns false if the system has none. */
  showOverlay(window: LitWindow['win'], description: string): boolean
}

/** The recording light. It is on while a page may record, in the title strips, the tray and the taskbar. */
export class MeetingLight {
  readonly #deps: MeetingLightDeps
  #light: RecordingLight | null = null

  constructor(deps: MeetingLightDeps) {
    this.#deps = deps
  }

  get active(): boolean {
    return this.#light !== null
  }

  get state(): RecordingLight | null {
    return this.#light
  }

  set(light: RecordingLight | null): void {
    if (light === this.#light) return
    const wasActive = this.active
    this.#light = light
    log.info('notes de réunion : voyant', light ?? 'éteint')
    this.#deps.tellTray(light)
    for (const window of this.#deps.windows()) window.strip.setRecording(light)
    if (this.active !== wasActive) this.#deps.badge.refresh()
  }

  /** Shows the dot on the window's taskbar button. Returns true if it is shown, which leaves no room for a badge. */
  overlay({ win }: Pick<LitWindow, 'win'>): boolean {
    return this.active && this.#deps.showOverlay(win, t(this.#deps.lang, 'meeting.recording'))
  }
}

/*
 * Turns a page's request to share into one choice that the person makes in a local window. `pick`
 * checks the recording permission, lists and filters the sources, then opens the window and waits.
 * The wait ends through the `settle` of the current `#request`, called by `answer`, by the closing
 * of the window or by the idle timer. `#busy` covers the whole of `pick`, whereas `#request`
 * exists only while the window waits.
 */
import type { BaseWindow } from 'electron'

import { isChosen, systemWindow } from '../../shared/capture/sources.ts'
import { readMembers } from '../../shared/core/payload.ts'
import { fitWithin } from '../../shared/site/desktop.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { ShareSource, ShareState } from '../../shared/windows/localPage.ts'
import type { Palette } from '../../shared/windows/palette.ts'
import type { CaptureSource } from '../capture/screenSources.ts'
import { log } from '../core/log.ts'
import type { LocalWindow } from '../windows/localWindow.ts'
import type { ShareChoice } from './shareGrants.ts'

const IDLE_MS = 2 * 60_000
/**
 * Limits windows only; screens are offered whatever their number.
 */
const MAX_WINDOWS = 30
const MAX_NAME_LENGTH = 120
const MAX_THUMB_SIDE = 360
const THUMB_QUALITY = 78

/** A screen or a window, as Electron lists them. */
export type PlatformSource = Pick<CaptureSource, 'id' | 'name' | 'thumbnail'>

type PickerWindow = Pick<LocalWindow, 'open' | 'isPage' | 'destroy'>

export interface SharePickerDeps {
  readonly lang: Lang
  readonly platform: NodeJS.Platform
  colors(): Palette
  /** Returns the media source ids of all windows of this application. */
  ownMediaSourceIds(): readonly string[]
  getSources(): Promise<readonly PlatformSource[]>
  /** Whether the system lets the application record the screen. If not, the person is told how to allow it. */
  mayRecordScreen(parent: BaseWindow | undefined): Promise<boolean>
  /**
   * Called once, in the constructor. The content is passed as functions because the same window
   * serves one request after another.
   */
  window(content: { parent(): BaseWindow | undefined; state(): ShareState; onClosed(): void }): PickerWindow
}

interface Request {
  readonly parent: BaseWindow | undefined
  /**
   * Also the list of what may be answered: `answer` accepts only an id that is in these sources.
   */
  readonly state: ShareState
  settle(choice: { id: string; audio: boolean } | undefined): void
}

const isScreen = ({ id }: PlatformSource) => id.startsWith('screen:')

/**
 * Returns a data URL, or an empty string if there is no picture. A zero side leaves no proportions
 * to scale by, so it counts as no picture.
 */
function thumbOf({ thumbnail }: PlatformSource): string {
  if (thumbnail.isEmpty()) return ''
  const { width, height } = thumbnail.getSize()
  if (width === 0 || height === 0) return ''
  const small = thumbnail.resize({ ...fitWithin(width, height, MAX_THUMB_SIDE), quality: 'good' })
  return `data:image/jpeg;base64,${small.toJPEG(THUMB_QUALITY).toString('base64')}`
}

/** Lets the person choose what a page of the site may see. Handles one request at a time, for all pages. */
export class SharePicker {
  readonly #deps: SharePickerDeps
  readonly #window: PickerWindow
  #busy = false
  #request: Request | undefined

  constructor(deps: SharePickerDeps) {
    this.#deps = deps
    this.#window = deps.window({
      parent: () => this.#request?.parent,
      // Between requests there is nothing to show, so the window gets a state without sources.
      state: () => this.#request?.state ?? this.#stateOf([], false),
      onClosed: () => this.#request?.settle(undefined),
    })
  }

  get busy(): boolean {
    return this.#busy
  }

  isPicker(page: number): boolean {
    return this.#window.isPage(page)
  }

  /**
   * A second request is refused at once, not queued. Sound is dropped here on every platform but
   * Windows, so the rest of the class sees `audio` as true only where it can be shared.
   */
  async pick(parent: BaseWindow | undefined, audioRequested: boolean): Promise<ShareChoice | undefined> {
    if (this.#busy) return undefined
    this.#busy = true
    try {
      // The `await` is needed: without it, `finally` would clear `#busy` while the person is still
      // choosing.
      return await this.#pick(parent, audioRequested && this.#deps.platform === 'win32')
    } finally {
      this.#busy = false
    }
  }

  async #pick(parent: BaseWindow | undefined, audio: boolean): Promise<ShareChoice | undefined> {
    if (!(await this.#deps.mayRecordScreen(parent))) return undefined
    const offered = this.#offer(await this.#list())
    const answer = await this.#ask(parent, this.#stateOf(offered, audio))
    // The result comes from the picker's own list, so it carries the system's name for the source,
    // such as "Screen 1", not the translated label that the person saw.
    const source = offered.find(({ id }) => id === answer?.id)
    if (!answer || !source) {
      log.info('partage d’écran : annulé')
      return undefined
    }
    const choice = { source: { id: source.id, name: source.name }, audio: audio && answer.audio }
    const sound = choice.audio ? ['avec le son'] : []
    log.info('partage d’écran :', isScreen(source) ? 'un écran' : 'une fenêtre', ...sound)
    return choice
  }

  async #list(): Promise<readonly PlatformSource[]> {
    try {
      return await this.#deps.getSources()
    } catch (error) {
      log.warn('partage d’écran : sources indisponibles', error)
      // A failed list counts as an empty one: the window still opens, with nothing to choose.
      return []
    }
  }

  /** Returns all screens, then the windows of other applications. */
  #offer(sources: readonly PlatformSource[]): readonly PlatformSource[] {
    // Compared through `systemWindow`, because the ids of one window can differ in their last
    // part: `window:100:1` in this set also removes `window:100:0`.
    const own = new Set(this.#deps.ownMediaSourceIds().map(systemWindow))
    // If the person already chose in the system's own list, a window without a name or picture is
    // kept. This application's windows are removed even then.
    const isWanted = isChosen(sources, this.#deps.platform)
    const windows = sources.filter((source) => {
      const { id, name, thumbnail } = source
      return (
        !isScreen(source) && !own.has(systemWindow(id)) && (isWanted || (name.trim() !== '' && !thumbnail.isEmpty()))
      )
    })
    // The limit applies after the filter, so rejected windows take no places. `#stateOf` relies on
    // the screens coming first.
    return [...sources.filter(isScreen), ...windows.slice(0, MAX_WINDOWS)]
  }

  #ask(parent: BaseWindow | undefined, state: ShareState): Promise<{ id: string; audio: boolean } | undefined> {
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.#request?.settle(undefined), IDLE_MS)
      const settle: Request['settle'] = (choice) => {
        clearTimeout(timer)
        // Cleared before the window is destroyed, so that an `onClosed` caused by `destroy` finds
        // no request and does not settle again.
        this.#request = undefined
        this.#window.destroy()
        resolve(choice)
      }
      // Set before the window opens, because the window reads its parent and state from here.
      this.#request = { parent, state, settle }
      this.#window.open()
    })
  }

  /** Handles the answer of the picker's page: the id of an offered source, or anything else to refuse. */
  answer(sender: number, payload: unknown): void {
    // A message from any other page is ignored and the request goes on. A malformed message from
    // the picker's own page ends it as a refusal.
    if (!this.#request || !this.isPicker(sender)) return
    const { id, audio } = readMembers(payload) ?? {}
    const isOffered = this.#request.state.sources.some((source) => source.id === id)
    this.#request.settle(isOffered && typeof id === 'string' ? { id, audio: audio === true } : undefined)
  }

  #stateOf(offered: readonly PlatformSource[], audio: boolean): ShareState {
    const { lang, colors } = this.#deps
    const screens = offered.filter(isScreen).length
    const sources = offered.map((source, place): ShareSource => {
      const { id, name } = source
      const thumb = thumbOf(source)
      if (!isScreen(source)) {
        return { id, name: name.trim().slice(0, MAX_NAME_LENGTH) || t(lang, 'capture.window'), kind: 'window', thumb }
      }
      // `place` counts from the start of the whole list, which gives the right numbers only
      // because the screens precede the windows: two screens become 1 and 2.
      const label = screens > 1 ? t(lang, 'share.screenN', { n: place + 1 }) : t(lang, 'share.screen')
      return { id, name: label, kind: 'screen', thumb }
    })
    return {
      kind: 'share',
      lang,
      colors: colors(),
      sources,
      audio,
      labels: {
        title: t(lang, 'share.title'),
        body: t(lang, 'share.body'),
        screens: t(lang, 'share.screens'),
        windows: t(lang, 'share.windows'),
        share: t(lang, 'share.share'),
        cancel: t(lang, 'common.cancel'),
        audio: t(lang, 'share.audio'),
        none: t(lang, 'share.none'),
      },
    }
  }
}

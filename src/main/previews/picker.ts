import { setTimeout as wait } from 'node:timers/promises'
import type { Point } from '../../bridge/picker/pickerPage.ts'
import {
  isPickCancelKey,
  type PickResult,
  type PickVerdict,
  pickCrop,
  pickForeignNotice,
  pickPageUrl,
  pickVerdict,
  readPicked,
} from '../../shared/previews/pick.ts'
import { capturable, consoleText, shownUrl } from '../../shared/previews/preview.ts'
import { captureFileName, type Rect } from '../../shared/site/desktop.ts'
import type { PictureFile } from '../../shared/site/kivoAI.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { encodeCapture } from '../core/encodeCapture.ts'
import type { ViewInput, ViewKey } from '../core/gestures.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { type Preview, PreviewError } from './preview.ts'
import type { MouseInput } from './previewPage.ts'

const PICK_TIMEOUT_MS = 120_000
/** The script in the page stops by itself shortly after the picker's timeout, in case it is never stopped. */
const PAGE_TIMEOUT_MS = PICK_TIMEOUT_MS + 5000
const READY_MS = 4000
const HIDE_MS = 1500
const MAX_URL = 300
const MAX_PRESSES = 32

const NOT_READY = 'L’aperçu ne répond pas : rechargez-le, puis recommencez.'
const HIDDEN = 'L’aperçu est caché ou trop petit : montrez-le pour y désigner un élément.'
const NO_GESTURE = 'Désignez un élément de l’aperçu d’un clic.'
const GUARD = {
  covered:
    'Un autre aperçu ou un panneau de l’outil de code recouvre l’aperçu : montrez-le en entier pour y désigner un élément.',
  moving: 'L’aperçu vient d’apparaître ou de bouger : recommencez dans un instant.',
} as const

/** Whether the person can trust what they see in the preview. It must not be covered or have just moved. */
export type Guard = 'ok' | 'covered' | 'moving'

export interface PickerDeps {
  readonly lang: Lang
  /** The name pattern for pictures of an element, with `{date}`. */
  readonly elementName: string
  /** Returns the script that runs in the page: a CommonJS module that exports `install`. */
  script(): string
  guard(preview: Preview): Guard
  takeGesture(owner: number): boolean
  /**
   * Calls `listener` for each key before the Code page gets it; true keeps the key from the page. Returns a function
   * that removes the listener.
   */
  hearKeys(owner: number, listener: (press: ViewKey) => boolean): () => void
  focusSite(owner: number): void
}

/** The state of the element picker in one preview, while the person chooses. */
export interface PendingPick {
  startedAt: number
  /** The times of all presses since the last check. The first one decides. */
  readonly downs: number[]
  /** The time of the last accepted press. */
  usedAt: number
  readonly done: AbortController
  readonly timer: NodeJS.Timeout
  readonly unhook: () => void
  readonly outcome: PromiseWithResolvers<PickResult | null>
  /** The position of the pointer, and whether a message about it to the page is in flight. */
  pointer: Point | null
  pointing: boolean
}

const ASK = {
  next: 'globalThis.__kivoaiPick?.next() ?? null',
  hide: 'globalThis.__kivoaiPick?.hide() ?? false',
  stop: 'globalThis.__kivoaiPick?.stop() ?? true',
  point: (place: Point | null) => `globalThis.__kivoaiPick?.point(${JSON.stringify(place)})`,
  press: (place: Point) => `globalThis.__kivoaiPick?.press(${JSON.stringify(place)})`,
}

/**
 * Lets the person choose an element in a preview. Only a real mouse press or touch can choose, never a script of the
 * page. The page gets no mouse events during that time; this class sends the pointer's position to the picker's script.
 */
export class ElementPicker {
  readonly #deps: PickerDeps

  constructor(deps: PickerDeps) {
    this.#deps = deps
  }

  /** Starts the picker. Resolves to the element, or to null if none was chosen. */
  start(preview: Preview): Promise<PickResult | null> {
    const { bounds } = preview.page
    if (!bounds || !capturable(true, bounds)) throw new PreviewError('refused', HIDDEN)
    if (this.#deps.guard(preview) === 'covered') throw new PreviewError('refused', GUARD.covered)
    if (!this.#deps.takeGesture(preview.owner)) throw new PreviewError('gesture_required', NO_GESTURE)
    this.end(preview)
    const pick: PendingPick = {
      startedAt: steadyNow(),
      downs: [],
      usedAt: 0,
      done: new AbortController(),
      timer: setTimeout(() => this.#finish(preview, pick, null), PICK_TIMEOUT_MS),
      unhook: this.#deps.hearKeys(preview.owner, (press) => this.onKey(preview, press)),
      outcome: Promise.withResolvers(),
      pointer: null,
      pointing: false,
    }
    preview.pick = pick
    log.info('aperçu : désigner un élément')
    this.#run(preview, pick).catch((error) => {
      if (pick.done.signal.aborted) return
      if (!(error instanceof PreviewError)) log.warn('aperçu : désignation en échec', error)
      this.#close(preview, pick)
      pick.outcome.reject(error instanceof PreviewError ? error : new PreviewError('refused', NOT_READY))
    })
    return pick.outcome.promise
  }

  /** Stops the picker of a preview, if it runs. Its result is null. */
  end(preview: Preview): void {
    if (preview.pick) this.#finish(preview, preview.pick, null)
  }

  #finish(preview: Preview, pick: PendingPick, result: PickResult | null): void {
    if (pick.done.signal.aborted) return
    this.#close(preview, pick)
    pick.outcome.resolve(result)
  }

  #close(preview: Preview, pick: PendingPick): void {
    pick.done.abort()
    clearTimeout(pick.timer)
    pick.unhook()
    if (preview.pick === pick) preview.pick = undefined
    if (!preview.page.gone) preview.page.run(ASK.stop).catch(() => {})
  }

  // Input in the page

  onKey(preview: Preview, press: ViewKey): boolean {
    if (!preview.pick || !isPickCancelKey(press)) return false
    this.end(preview)
    return true
  }

  /** Touch events reach the page, where the picker's script intercepts them. */
  onInput({ pick }: Preview, { type }: ViewInput): void {
    if (pick && (type === 'gestureTap' || type === 'touchStart')) notePress(pick)
  }

  onMouse(preview: Preview, { type, button = 'left', x, y }: MouseInput): boolean {
    const { pick, page } = preview
    if (!pick || type === 'mouseWheel') return false
    const { width = 1, height = 1 } = page.bounds ?? {}
    const place = { x: x / Math.max(1, width), y: y / Math.max(1, height) }
    if (type === 'mouseDown' && button === 'left') {
      notePress(pick)
      page.run(ASK.press(place)).catch(() => {})
    } else if (type === 'mouseLeave') this.#point(preview, pick, null)
    else this.#point(preview, pick, place)
    return true
  }

  /** Sends the pointer's position to the page. While a message is in flight, only the newest position is kept. */
  #point(preview: Preview, pick: PendingPick, place: Point | null): void {
    pick.pointer = place
    if (pick.pointing || pick.done.signal.aborted) return
    pick.pointing = true
    const told = preview.page.run(ASK.point(place)).catch(() => {})
    told.then(() => {
      pick.pointing = false
      if (pick.pointer !== place) this.#point(preview, pick, pick.pointer)
    })
  }

  // From the press to the picture

  async #run(preview: Preview, pick: PendingPick): Promise<void> {
    const install = `((module) => {${this.#deps.script()}\nreturn module.exports.install(${PAGE_TIMEOUT_MS})})({ exports: {} })`
    const isReady = await this.#ask(preview, pick, install, READY_MS)
    if (isReady !== true) throw new PreviewError('refused', NOT_READY)
    pick.startedAt = steadyNow()
    pick.downs.length = 0
    for (;;) {
      const answer = await this.#ask(preview, pick, ASK.next)
      if (answer === null || answer === undefined) {
        this.#finish(preview, pick, null)
        return
      }
      const downAt = pick.downs.splice(0)[0]
      const verdict: PickVerdict = pickVerdict({ ...pick, movedAt: preview.movedAt, now: steadyNow(), downAt })
      if (verdict !== 'ok') {
        log.info('aperçu : clic ignoré pour désigner', verdict)
        continue
      }
      pick.usedAt = downAt ?? 0
      const picked = readPicked(answer)
      if (!picked) {
        log.warn('aperçu : élément désigné illisible')
        continue
      }
      this.#checkGuard(preview)
      // A picture is taken only if the script confirms that it has hidden everything the person typed in the page.
      const isHidden = await this.#ask(preview, pick, ASK.hide, HIDE_MS)
      this.#checkGuard(preview)
      const capture = isHidden === true ? await this.#capture(preview, picked.frame).catch(() => null) : null
      if (pick.done.signal.aborted) return
      const { page, id, owner } = preview
      const url = page.gone ? '' : consoleText(pickPageUrl(shownUrl(page.address, id)), MAX_URL)
      if (page.focused) this.#deps.focusSite(owner)
      this.#finish(preview, pick, {
        element: { ...picked.element, url },
        capture,
        ...(picked.foreign && capture && { notice: pickForeignNotice(this.#deps.lang) }),
      })
      return
    }
  }

  /** Runs a script in the page. Resolves to undefined after `ms`, and rejects when the picker stops. */
  async #ask({ page }: Preview, { done }: PendingPick, script: string, ms?: number): Promise<unknown> {
    const ended = new Promise<never>((_, reject) => {
      done.signal.addEventListener('abort', () => reject(done.signal.reason), { once: true })
    })
    const late = ms === undefined ? [] : [wait(ms, undefined, { signal: done.signal, ref: false })]
    return Promise.race([page.run(script), ended, ...late])
  }

  #checkGuard(preview: Preview): void {
    const verdict = this.#deps.guard(preview)
    if (verdict === 'ok') return
    log.info('aperçu : élément désigné non capturé', verdict)
    throw new PreviewError('refused', GUARD[verdict])
  }

  async #capture({ page }: Preview, frame: Rect): Promise<PictureFile | null> {
    const { bounds } = page
    if (!bounds || !capturable(true, bounds)) return null
    const image = await page.capture()
    const size = image.getSize()
    const part = pickCrop(frame, size, size.width / Math.max(1, bounds.width))
    return part ? pictureFile(image.crop(part), this.#deps.elementName) : null
  }
}

function notePress({ downs }: PendingPick): void {
  downs.push(steadyNow())
  if (downs.length > MAX_PRESSES) downs.splice(1, 1)
}

/** Encodes a picture for the Code page. Its name contains the current time. */
export function pictureFile(image: Parameters<typeof encodeCapture>[0], label: string): PictureFile | null {
  const encoded = encodeCapture(image, captureFileName(label, new Date()))
  return encoded ? { name: encoded.name, type: encoded.type, dataBase64: encoded.dataBase64 } : null
}

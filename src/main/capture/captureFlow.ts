import type { OcrResult } from '../../shared/capture/ocr.ts'
import { type CaptureEditAnswer, readEditAnswer, strokeWidth } from '../../shared/capture/redact.ts'
import { CaptureRefused } from '../../shared/capture/refused.ts'
import { findSensitive } from '../../shared/capture/sensitive.ts'
import { SHELL } from '../../shared/channels.ts'
import { readMembers } from '../../shared/core/payload.ts'
import {
  type CaptureMode,
  captureFileName,
  captureTextName,
  type Rect,
  type Size,
  selectionToPixels,
} from '../../shared/site/desktop.ts'
import type { CaptureAttachment } from '../../shared/site/kivoAI.ts'
import type { Lang } from '../../shared/texts/language.ts'
import { t } from '../../shared/texts/messages.ts'
import type { CaptureEditState, CaptureState, CaptureSuggestUpdate } from '../../shared/windows/localPage.ts'
import { log } from '../core/log.ts'
import { steadyNow } from '../core/steadyClock.ts'
import { captureLabels, editLabels } from './labels.ts'
import { type PictureMaker, renderEdited, type ScreenPicture } from './renderEdited.ts'
import {
  type CaptureDisplay,
  type CaptureSource,
  type DisplayShot,
  jpeg,
  OtherWindows,
  photographDisplays,
} from './screenSources.ts'

/** How long after hiding a window the system's picture may still show it. */
const HIDE_DELAY_MS = 220
const IDLE_TIMEOUT_MS = 2 * 60_000
const EDIT_TIMEOUT_MS = 10 * 60_000

/** A window that covers one display. */
interface CaptureOverlay {
  readonly page: number
  readonly isAlive: boolean
  readonly isVisible: boolean
  send(channel: string, payload: unknown): void
  /** Shows the window and focuses it. */
  show(): void
  focus(): void
  destroy(): void
}

export interface OverlayEvents {
  /** Called when the page is ready to receive its state. */
  onLoaded(): void
  /** Called when the window was closed or destroyed, for any reason. */
  onClosed(): void
}

export interface CaptureFlowDeps {
  readonly lang: Lang
  readonly pictures: PictureMaker
  /** Whether the system lets the application record the screen. If not, the person is told how to allow it. */
  mayRecordScreen(): Promise<boolean>
  /** Hides all windows of the application. The returned function shows them again. */
  hideAppWindows(): () => void
  ownMediaSourceIds(): readonly string[]
  displays(): readonly CaptureDisplay[]
  /** Returns the id of the display with the mouse pointer. */
  pointedDisplay(): number
  getSources(type: 'screen' | 'window', size: Size): Promise<readonly CaptureSource[]>
  openOverlay(bounds: Rect, events: OverlayEvents): CaptureOverlay
  /** Returns the text reader. Without one, no masks are suggested and the text can't be sent alone. */
  textReader(): TextReader | undefined
}

/** Reads the text in pictures on this computer. */
export interface TextReader {
  read(image: ScreenPicture): Promise<OcrResult | null>
  /** Frees the reader's memory until the next picture. A reading in progress resolves to null. */
  close(): void
}

type CaptureChoice =
  | { readonly kind: 'region'; readonly rect: unknown }
  | { readonly kind: 'screen' }
  | { readonly kind: 'window'; readonly id: string }
  | { readonly kind: 'cancel' }

interface Editor {
  readonly index: number
  readonly size: Size
  readonly allowText: boolean
  complete(answer: CaptureEditAnswer): void
}

function readChoice(payload: unknown): CaptureChoice {
  const { kind, id, rect } = readMembers(payload) ?? {}
  if (kind === 'region') return { kind, rect }
  if (kind === 'screen') return { kind }
  return kind === 'window' && typeof id === 'string' ? { kind, id } : { kind: 'cancel' }
}

/** Returns a promise that the first call of `complete` resolves, or else the time limit. Later calls do nothing. */
function firstOf<Value>(limitMs: number, late: Value) {
  const { promise, resolve } = Promise.withResolvers<Value>()
  const timer = setTimeout(() => resolve(late), limitMs)
  const complete = (value: Value) => {
    clearTimeout(timer)
    resolve(value)
  }
  return { promise, complete }
}

/**
 * Takes one screen capture at a time: hides the application's windows, lets the person select and mask a part, and
 * returns the result. Even after an error, the overlays are closed and the application's windows are shown again.
 */
export class CaptureFlow {
  readonly #deps: CaptureFlowDeps
  #running = false
  #cancelledAt = 0
  /** The overlays, in the order of the display pictures. A closed overlay keeps its index. */
  #overlays: readonly CaptureOverlay[] = []
  /** The index of the overlay that should have the focus. */
  #active = 0
  #windows: OtherWindows | undefined
  #finish: ((choice: CaptureChoice, index: number) => void) | undefined
  #editor: Editor | undefined

  constructor(deps: CaptureFlowDeps) {
    this.#deps = deps
  }

  get busy(): boolean {
    return this.#running
  }

  /** When a capture last ended without a picture. A page needs a newer click of the person to request another one. */
  get cancelledAt(): number {
    return this.#cancelledAt
  }

  /** Takes a capture. Resolves to undefined if the person cancels or no picture is available. */
  async run(mode: CaptureMode, { allowText }: { allowText: boolean }): Promise<CaptureAttachment | undefined> {
    const { hideAppWindows, lang, mayRecordScreen, textReader } = this.#deps
    if (this.#running) throw new Error(t(lang, 'capture.busy'))
    this.#running = true
    let showAppWindows: (() => void) | undefined
    try {
      if (!(await mayRecordScreen())) return undefined
      showAppWindows = hideAppWindows()
      await new Promise((resolve) => setTimeout(resolve, HIDE_DELAY_MS))
      const taken = await this.#capture(mode, allowText)
      if (!taken) this.#cancelledAt = steadyNow()
      return taken
    } finally {
      try {
        this.closeOverlays()
        textReader()?.close()
      } finally {
        this.#running = false
        showAppWindows?.()
      }
    }
  }

  /** Returns the index of the overlay that shows this page, or -1. */
  isOverlay(page: number): number {
    return this.#overlays.findIndex((overlay) => overlay.isAlive && overlay.page === page)
  }

  /** Shows an overlay after its page was drawn. Before that, it would cover the screen with an empty window. */
  shown(index: number): void {
    const overlay = this.#overlays[index]
    if (!overlay?.isAlive || overlay.isVisible) return
    overlay.show()
    // Every overlay takes the focus when it appears. Enter must act on the display that the person is using.
    const active = this.#overlays[this.#active]
    if (active?.isAlive && active.isVisible) active.focus()
  }

  setMode(index: number, mode: unknown): void {
    const asking = this.#overlays[index]
    if (!asking || (mode !== 'region' && mode !== 'window' && mode !== 'screen')) return
    for (const overlay of this.#overlays) if (overlay.isAlive) overlay.send(SHELL.captureModeChanged, { mode })
    if (mode !== 'window') return
    void this.#windows?.list().then((windows) => {
      if (asking.isAlive) asking.send(SHELL.captureWindows, { windows })
    })
  }

  pick(index: number, payload: unknown): void {
    const choice = readChoice(payload)
    if (this.#editor) {
      if (choice.kind === 'cancel') this.edited(index, { action: 'cancel' })
    } else if (index >= 0) this.#finish?.(choice, index)
  }

  edited(index: number, payload: unknown): void {
    const editor = this.#editor
    if (!editor || editor.index !== index) return
    const answer = readEditAnswer(payload, editor.size)
    const isWanted = answer && (answer.action !== 'text' || editor.allowText)
    editor.complete(isWanted ? answer : { action: 'cancel' })
  }

  closeOverlays(): void {
    const overlays = this.#overlays
    this.#overlays = []
    this.#windows = undefined
    this.#finish?.({ kind: 'cancel' }, 0)
    this.#editor?.complete({ action: 'cancel' })
    for (const overlay of overlays) if (overlay.isAlive) overlay.destroy()
  }

  async #capture(mode: CaptureMode, wantsText: boolean): Promise<CaptureAttachment | undefined> {
    const taken = await this.#take(mode)
    if (!taken) return undefined
    const { kind, index, image, scale } = taken
    const answer = await this.#edit(index, image, wantsText, scale)
    this.closeOverlays()
    const now = new Date()
    const { lang } = this.#deps
    if (answer.action === 'cancel') return undefined
    if (answer.action === 'text') {
      const { text } = answer
      log.info('capture d’écran', kind, 'texte seulement', text.length)
      return text ? { name: captureTextName(t(lang, 'capture.textName'), now), type: 'text/plain', text } : undefined
    }
    return this.#render(kind, image, answer.edits, captureFileName(t(lang, 'capture.name'), now))
  }

  #render(kind: string, image: ScreenPicture, edits: readonly { kind: string }[], name: string) {
    try {
      const result = renderEdited(image, edits, name, this.#deps.pictures)
      const drawn: Record<string, number> = {}
      for (const edit of edits) drawn[edit.kind] = (drawn[edit.kind] ?? 0) + 1
      const size = result ? `${result.width}×${result.height}` : 'trop grande'
      log.info('capture d’écran', kind, size, JSON.stringify(drawn))
      return result
    } catch (error) {
      log.warn('capture d’écran refusée :', error instanceof CaptureRefused ? error.message : 'retouche en échec')
      throw new CaptureRefused(t(this.#deps.lang, 'capture.edit.refused'))
    }
  }

  /** Lets the person choose from pictures of all displays, taken at the same time. Only the chosen part is kept. */
  async #take(mode: CaptureMode) {
    const { displays, getSources, ownMediaSourceIds, pointedDisplay } = this.#deps
    const shots = await photographDisplays(displays(), pointedDisplay(), (size) => getSources('screen', size))
    if (shots.length === 0) return undefined
    this.#windows = new OtherWindows((size) => getSources('window', size), ownMediaSourceIds)
    const { choice, index } = await this.#choose(shots, mode)
    const shot = shots[index] ?? shots[0]
    const image = shot && (await this.#imageFor(choice, shot))
    return image && { kind: choice.kind, index, image, scale: shot.display.scaleFactor || 1 }
  }

  #choose(shots: readonly DisplayShot[], mode: CaptureMode) {
    const late = { choice: { kind: 'cancel' } as CaptureChoice, index: 0 }
    const { promise, complete } = firstOf(IDLE_TIMEOUT_MS, late)
    const finish = (choice: CaptureChoice, index: number) => {
      if (this.#finish === finish) this.#finish = undefined
      complete({ choice, index })
    }
    this.#finish = finish
    const pointed = this.#deps.pointedDisplay()
    this.#active = Math.max(
      0,
      shots.findIndex(({ display }) => display.id === pointed),
    )
    const overlays: CaptureOverlay[] = []
    this.#overlays = overlays
    for (const [index, shot] of shots.entries()) overlays.push(this.#openOverlay(shot, index, mode, finish))
    return promise
  }

  #openOverlay(
    { display, image }: DisplayShot,
    index: number,
    mode: CaptureMode,
    finish: (choice: CaptureChoice, index: number) => void,
  ): CaptureOverlay {
    const overlay = this.#deps.openOverlay(display.bounds, {
      onLoaded: () => {
        if (overlay.isAlive) overlay.send(SHELL.state, state)
      },
      onClosed: () => {
        finish({ kind: 'cancel' }, index)
        if (this.#editor?.index === index && this.#overlays[index] === overlay) {
          this.#editor.complete({ action: 'cancel' })
        }
      },
    })
    const { lang } = this.#deps
    // The page loads while the picture is encoded here.
    const state: CaptureState = {
      kind: 'capture',
      lang,
      labels: captureLabels(lang),
      active: index === this.#active,
      mode,
      image: jpeg(image, 85),
      scale: image.getSize().width / Math.max(1, display.bounds.width),
    }
    return overlay
  }

  async #imageFor(choice: CaptureChoice, { display, image }: DisplayShot): Promise<ScreenPicture | undefined> {
    if (choice.kind === 'cancel') return undefined
    if (choice.kind === 'screen') return image
    if (choice.kind === 'region') {
      const rect = selectionToPixels(choice.rect, display.bounds, image.getSize())
      return rect && image.crop(rect)
    }
    return this.#windows?.pictureOf(choice.id, this.#deps.pictures)
  }

  async #edit(index: number, image: ScreenPicture, wantsText: boolean, scale: number): Promise<CaptureEditAnswer> {
    const overlay = this.#overlays[index]
    if (!overlay?.isAlive) return { action: 'cancel' }
    const size = image.getSize()
    const reader = this.#deps.textReader()
    const allowText = wantsText && reader !== undefined
    const { promise, complete } = firstOf<CaptureEditAnswer>(EDIT_TIMEOUT_MS, { action: 'cancel' })
    const editor: Editor = { index, size, allowText, complete }
    this.#editor = editor
    this.#active = index
    for (const other of this.#overlays) if (other !== overlay && other.isAlive) other.destroy()
    overlay.focus()
    const { lang } = this.#deps
    const state: CaptureEditState = {
      kind: 'capture-edit',
      lang,
      labels: editLabels(lang),
      image: jpeg(image, 92),
      ...size,
      scale: Math.max(1, scale),
      stroke: strokeWidth(size.width, size.height),
      allowText,
      reading: reader !== undefined,
    }
    overlay.send(SHELL.state, state)
    if (reader) {
      void reader
        .read(image)
        .catch(() => null)
        .then((result) => {
          if (this.#editor !== editor || !overlay.isAlive) return
          overlay.send(SHELL.captureSuggest, suggestionsOf(result, size))
        })
    }
    return promise.finally(() => {
      this.#editor = undefined
    })
  }
}

function suggestionsOf(result: OcrResult | null, size: Size): CaptureSuggestUpdate {
  if (!result) return { status: 'failed', text: '', suggestions: [] }
  const suggestions = findSensitive(result.lines, size).map(({ box, ...finding }) => ({ ...finding, ...box }))
  return { status: 'done', text: result.text, suggestions }
}

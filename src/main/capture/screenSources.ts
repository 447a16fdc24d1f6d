import { isChosen, systemWindow } from '../../shared/capture/sources.ts'
import { fitWithin, MAX_CAPTURE_SIDE, type Rect, type Size } from '../../shared/site/desktop.ts'
import type { CaptureWindowItem } from '../../shared/windows/localPage.ts'
import { log } from '../core/log.ts'
import type { PictureMaker, ScreenPicture } from './renderEdited.ts'

const MAX_WINDOWS = 40
const MAX_NAME_LENGTH = 120
const MAX_THUMB_SIDE = 360

export interface CaptureDisplay {
  readonly id: number
  readonly bounds: Rect
  readonly scaleFactor: number
}

/** A screen or a window, as Electron lists them. */
export interface CaptureSource {
  readonly id: string
  readonly name: string
  /** The id of a screen's display. Some systems leave it empty. */
  readonly display_id: string
  readonly thumbnail: ScreenPicture
}

type GetSources = (size: Size) => Promise<readonly CaptureSource[]>

export interface DisplayShot {
  readonly display: CaptureDisplay
  /** The picture in the display's full resolution. */
  readonly image: ScreenPicture
}

export const jpeg = (image: ScreenPicture, quality: number) =>
  `data:image/jpeg;base64,${image.toJPEG(quality).toString('base64')}`

const pixelSize = ({ bounds, scaleFactor }: CaptureDisplay): Size => ({
  width: Math.round(bounds.width * scaleFactor),
  height: Math.round(bounds.height * scaleFactor),
})

/** How much the aspect ratios may differ, because systems round the size of a picture. */
const SHAPE_TOLERANCE = 0.02

/** Returns the display that an unnamed picture shows: one of the same shape, preferably the one with the pointer. */
function displayOf({ width, height }: Size, displays: readonly CaptureDisplay[], pointed: number) {
  const isAlike = ({ bounds }: CaptureDisplay) =>
    Math.abs((width * bounds.height) / (height * bounds.width) - 1) < SHAPE_TOLERANCE
  const alike = displays.filter(isAlike)
  const possible = alike.length > 0 ? alike : displays
  return possible.find(({ id }) => id === pointed) ?? possible[0]
}

/** Takes a picture of every display. Displays without a picture are left out. */
export async function photographDisplays(
  displays: readonly CaptureDisplay[],
  pointed: number,
  getScreens: GetSources,
): Promise<DisplayShot[]> {
  const sizes = displays.map(pixelSize)
  const sources = await getScreens({
    width: Math.max(...sizes.map(({ width }) => width)),
    height: Math.max(...sizes.map(({ height }) => height)),
  })
  const sourceOf = (display: CaptureDisplay, at: number) => {
    const named = sources.find((source) => source.display_id === String(display.id))
    if (named || sources.length === displays.length) return named ?? sources[at]
    const [only] = sources
    if (!only || only.display_id || !isChosen(sources, process.platform) || only.thumbnail.isEmpty()) return undefined
    return displayOf(only.thumbnail.getSize(), displays, pointed) === display ? only : undefined
  }
  return displays.flatMap((display, at) => {
    const image = sourceOf(display, at)?.thumbnail
    if (!image || image.isEmpty()) return []
    const real = pixelSize(display)
    const { width, height } = image.getSize()
    const isReal = width === real.width && height === real.height
    return [{ display, image: isReal ? image : image.resize({ ...real, quality: 'best' }) }]
  })
}

function itemOf({ id, name, thumbnail }: CaptureSource): CaptureWindowItem {
  const { width, height } = thumbnail.getSize()
  const small = thumbnail.resize({ ...fitWithin(width, height, MAX_THUMB_SIDE), quality: 'good' })
  return { id, name: name.slice(0, MAX_NAME_LENGTH), thumb: jpeg(small, 80) }
}

/** The windows of other programs, with their pictures. They are listed once per capture, at the first request. */
export class OtherWindows {
  readonly #getWindows: GetSources
  readonly #own: () => readonly string[]
  #listed: Promise<readonly CaptureSource[]> | undefined

  constructor(getWindows: GetSources, own: () => readonly string[]) {
    this.#getWindows = getWindows
    this.#own = own
  }

  async list(): Promise<CaptureWindowItem[]> {
    const listed = this.#listed ?? this.#find()
    this.#listed = listed
    const sources = await listed
    // An empty list is not cached, because the person may open a window before the next request.
    if (sources.length === 0 && this.#listed === listed) this.#listed = undefined
    return sources.map(itemOf)
  }

  /** Returns a copy of the picture, because those of the list are freed with the list. */
  async pictureOf(id: string, { decode }: PictureMaker): Promise<ScreenPicture | undefined> {
    const source = (await this.#listed)?.find((one) => one.id === id)
    return source && decode(source.thumbnail.toPNG())
  }

  async #find(): Promise<readonly CaptureSource[]> {
    const own = new Set(this.#own().map(systemWindow))
    try {
      const sources = await this.#getWindows({ width: MAX_CAPTURE_SIDE, height: MAX_CAPTURE_SIDE })
      const isWanted = isChosen(sources, process.platform)
      const isOther = ({ id, name, thumbnail }: CaptureSource) =>
        !own.has(systemWindow(id)) && !thumbnail.isEmpty() && (isWanted || name.trim() !== '')
      return sources.filter(isOther).slice(0, MAX_WINDOWS)
    } catch (error) {
      log.warn('liste des fenêtres indisponible', error)
      return []
    }
  }
}

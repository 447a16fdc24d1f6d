import { setTimeout as sleep } from 'node:timers/promises'
import type { Image } from '@napi-rs/canvas'
import type { Streams } from 'electron'
import type { PageFrame } from './chromium/frame.ts'
import { paint } from './desk/paint.ts'
import { frameMain, originOf, WebFrameMain } from './frames.ts'
import { canvas } from './native-image.ts'
import type { Shared, ShareWish } from './page/sharing.ts'
import { listSources, type Source } from './sources.ts'
import { type WebContents, webContents } from './web-contents.ts'

/** The shortest time between two pictures of a source. */
const PICTURE_MS = 66
/** After this time, an unchanged picture is sent again, because a page that starts to play waits for a new one. */
const STILL_MS = 1000
/** How long after its last request a page counts as closed or replaced. */
const IDLE_MS = 5000
const QUALITY = 85

type Look = () => Pick<Source, 'bounds' | 'windows'> | undefined

const films = new Map<number, Film>()
let lastId = 0

/** The moving picture of a source. Pictures are taken only while the page requests them. */
class Film {
  readonly #look: Look
  readonly #pictures = new Map<number, Image>()
  /** Pictures of the views since the last drawing. They are decoded only then, because a page may send too many. */
  readonly #fresh = new Map<number, Buffer>()
  readonly #watched = new Map<number, () => void>()
  #drawn = ''
  #last: Buffer | undefined
  #taken = Date.now()
  #idle: NodeJS.Timeout | undefined

  constructor(look: Look) {
    this.#look = look
  }

  #watch(seen: ReadonlySet<number>): void {
    for (const [id, stop] of this.#watched) {
      if (seen.has(id)) continue
      stop()
      this.#watched.delete(id)
    }
    for (const id of seen) {
      if (this.#watched.has(id)) continue
      const stop = webContents.fromId(id)?.page.look.watch((data) => this.#fresh.set(id, data))
      if (stop) this.#watched.set(id, stop)
    }
  }

  /** Returns the next picture after a change, or after `STILL_MS`. Undefined means that the source has closed. */
  async next(stop: () => void): Promise<Buffer | undefined> {
    clearTimeout(this.#idle)
    this.#idle = setTimeout(stop, IDLE_MS)
    for (;;) {
      await sleep(Math.max(5, this.#taken + PICTURE_MS - Date.now()))
      const seen = this.#look()
      if (!seen) return undefined
      const views = seen.windows.flatMap((window) => window.views.filter((view) => view.visible))
      for (const { id, picture } of seen.windows) {
        if (picture && !this.#pictures.has(id)) this.#pictures.set(id, await canvas().loadImage(picture))
      }
      this.#watch(new Set(views.map((view) => view.contents)))
      const shows = JSON.stringify(seen, (name, value) => (name === 'picture' ? undefined : value))
      const isNew = this.#fresh.size > 0 || shows !== this.#drawn
      const isWhole = views.every(({ contents }) => this.#pictures.has(contents) || this.#fresh.has(contents))
      if (!(isNew && isWhole) && Date.now() < this.#taken + STILL_MS) continue
      this.#taken = Date.now()
      if (!isNew && this.#last) return this.#last
      this.#drawn = shows
      const fresh = [...this.#fresh]
      this.#fresh.clear()
      for (const [id, data] of fresh) this.#pictures.set(id, await canvas().loadImage(data))
      const drawn = paint(seen.windows, seen.bounds, 1, (id) => this.#pictures.get(id))
      this.#last = await drawn.encode('jpeg', QUALITY)
      return this.#last
    }
  }

  stop(): void {
    clearTimeout(this.#idle)
    this.#watch(new Set())
  }
}

function begin(look: Look, label: string, surface: Shared['surface']): Shared {
  lastId += 1
  films.set(lastId, new Film(look))
  return { id: lastId, label, surface }
}

function showSource(id: string): Shared | undefined {
  const look = () => listSources().find((source) => source.id === id)
  return look() && begin(look, id, id.startsWith('screen:') ? 'monitor' : 'window')
}

/** Shares a single page, as it is in its window. */
function showPage(contents: WebContents): Shared {
  const look: Look = () => {
    const found = contents.isDestroyed() ? undefined : contents.host?.window()?.describe()
    const view = found?.views.find((one) => one.contents === contents.id)
    if (!found || !view) return undefined
    const bounds = { ...view.bounds, x: 0, y: 0 }
    return { bounds, windows: [{ ...found, bounds, content: bounds, views: [{ ...view, bounds }] }] }
  }
  return begin(look, `web-contents-media-stream://${contents.id}`, 'browser')
}

/**
 * Asks the application for the permission, and then what to show. With the older API, the page has already named the
 * source, so the application is asked only for the permission.
 */
export function beginSharing(contents: WebContents, frame: PageFrame, wish: ShareWish): Promise<Shared | undefined> {
  const { permissionRequest, displayMediaRequest } = contents.session
  const securityOrigin = `${originOf(frame.url)}/`
  return new Promise((resolve) => {
    const granted = (allowed: boolean): void => {
      if (!allowed) resolve(undefined)
      else if (wish.source) resolve(showSource(wish.source))
      else if (!displayMediaRequest) resolve(undefined)
      else {
        const request = {
          frame: frameMain(frame),
          securityOrigin,
          videoRequested: true,
          audioRequested: wish.audio,
          userGesture: true,
        }
        // The handler must not run inside the call that grants the permission, because Electron doesn't promise that.
        setImmediate(() => displayMediaRequest(request, (streams) => resolve(shownBy(streams))))
      }
    }
    if (!permissionRequest) {
      granted(true)
      return
    }
    const mediaTypes = wish.audio ? (['video', 'audio'] as const) : (['video'] as const)
    permissionRequest(contents, 'display-capture', granted, {
      requestingUrl: frame.url,
      isMainFrame: !frame.parent,
      securityOrigin,
      mediaTypes: [...mediaTypes],
    })
  })
}

function shownBy(streams: Streams | null): Shared | undefined {
  const video = streams?.video as { id: string } | WebFrameMain | undefined
  if (!video) return undefined
  if (!(video instanceof WebFrameMain)) return showSource(video.id)
  const contents = webContents.fromFrame(video)
  return contents && showPage(contents)
}

export function endSharing(id: number): void {
  films.get(id)?.stop()
  films.delete(id)
}

export async function nextPicture(id: number): Promise<Buffer | undefined> {
  const picture = await films.get(id)?.next(() => endSharing(id))
  if (!picture) endSharing(id)
  return picture
}

import type { PageFrame } from './chromium/frame.ts'
import { pages } from './chromium/targets.ts'

const known = new WeakMap<PageFrame, WebFrameMain>()

export function originOf(address: string): string {
  const parts = /^([a-z][a-z0-9+.-]*:)\/\/([^/?#]*)/i.exec(address)
  return parts ? `${parts[1]}//${parts[2]}` : 'null'
}

/** A frame as the application sees it. */
export class WebFrameMain {
  readonly #frame: PageFrame

  constructor(frame: PageFrame) {
    this.#frame = frame
  }

  get url(): string {
    return this.#frame.url
  }

  get origin(): string {
    return originOf(this.#frame.url)
  }

  get parent(): WebFrameMain | null {
    return this.#frame.parent ? frameMain(this.#frame.parent) : null
  }

  get top(): WebFrameMain | null {
    return this.parent?.top ?? this
  }

  isDestroyed(): boolean {
    return !this.#frame.alive
  }

  /** Runs code immediately in the frame's current document, even while it loads. */
  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const page = pages.get(this.#frame.id)
    if (!page) throw new Error('Render frame was disposed before WebFrameMain could be accessed')
    return page.evaluate(code, 'own', userGesture, this.#frame)
  }
}

/** Returns the `WebFrameMain` of a frame, always the same object for the same frame. */
export function frameMain(frame: PageFrame): WebFrameMain {
  const found = known.get(frame)
  if (found) return found
  const made = new WebFrameMain(frame)
  known.set(frame, made)
  return made
}

/*
 * Shows the windows of a desk state as page elements and turns mouse, wheel and file-drag events
 * into messages for the application. `draw` matches the elements to each new state, and `picture`
 * paints into the canvases that `draw` made. What happens on a window's content is sent as
 * `input`, while the title bar, buttons and edges send an `act`. A drag doesn't move the element
 * itself: it sends the wanted bounds, and the window moves when a later state brings them.
 */
import type { DeskState, DeskWindow, Rect } from '../model.ts'
import type { Send } from '../wire.ts'
import { button, make, put, redraw } from './elements.ts'
import { brought, holdsFiles, upload } from './files.ts'

/**
 * The index is `MouseEvent.button`, so the order matters. A button beyond the fifth is sent as
 * 'none'.
 */
const MOUSE_BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const
const EDGE_PX = 6

interface Drawn {
  root: HTMLElement
  content: HTMLElement
  /** The parts that the system draws: title, buttons and edges. */
  frame: HTMLElement
  /** The pictures of the views, by the ids of their contents. */
  views: Map<number, HTMLCanvasElement>
  /**
   * Replaced on every `draw`. The listeners from `#add` live as long as the element, so they must
   * read the bounds from here and not from the window they were created with.
   */
  window: DeskWindow
}

/**
 * Paths for the 10 by 10 view box in `#buttons`. They are inserted as markup, so they must stay
 * fixed text.
 */
const ICONS = {
  minimize: 'M0 5.5H10',
  maximize: 'M.5.5H9.5V9.5H.5Z',
  restore: 'M2.5 2.5V.5H9.5V7.5H7.5M.5 2.5H7.5V9.5H.5Z',
  close: 'M.5.5L9.5 9.5M9.5.5L.5 9.5',
}

/** Draws the windows with the pictures of their views, and sends the mouse input on them. */
export class Windows {
  readonly #layer: HTMLElement
  readonly #send: Send
  /**
   * Gives the position of an event in the same coordinates as the bounds of the windows.
   */
  readonly #place: (event: MouseEvent) => { x: number; y: number }
  readonly #drawn = new Map<number, Drawn>()
  /** The window in which a mouse button was pressed, and its position at that time. */
  #held: { window: number; x: number; y: number } | undefined
  /** True while the pointer is on a page. */
  #points = false

  constructor(layer: HTMLElement, send: Send, place: (event: MouseEvent) => { x: number; y: number }) {
    this.#layer = layer
    this.#send = send
    this.#place = place
    // These listeners are on the document, because a drag continues outside the window in which it began.
    document.addEventListener('mousemove', (event) => this.#mouse('move', event))
    document.addEventListener('mouseup', (event) => this.#mouse('release', event))
    document.addEventListener('mouseleave', () => this.#leave())
  }

  /** True when every visible view has a picture. */
  get complete(): boolean {
    // Hidden windows and views don't count, and without any windows the result is true. The mark
    // `drawn` stays on a canvas, so a view that waits for a picture in a new size still counts.
    return [...this.#drawn.values()].every(
      ({ root, views }) => root.hidden || [...views.values()].every((view) => view.hidden || view.dataset.drawn),
    )
  }

  draw(state: DeskState): void {
    const blocked = new Set(state.questions.map((question) => question.window))
    for (const [id, { root }] of this.#drawn) {
      if (state.windows.some((window) => window.id === id)) continue
      root.remove()
      this.#drawn.delete(id)
    }
    // The order of the list is the stacking order: later windows lie above earlier ones.
    state.windows.forEach((window, order) => {
      const drawn = this.#drawn.get(window.id) ?? this.#add(window)
      drawn.window = window
      drawn.root.style.zIndex = String(order)
      drawn.root.classList.toggle('blocked', blocked.has(window.id))
      this.#update(drawn)
    })
  }

  /**
   * Looks for the canvases after decoding, so a view that was removed meanwhile is skipped. The
   * search goes on after a match, because several windows may show the same contents.
   */
  async picture(contents: number, data: Blob): Promise<void> {
    const picture = await createImageBitmap(data)
    for (const { views } of this.#drawn.values()) {
      const canvas = views.get(contents)
      if (!canvas) continue
      // After a resize, some pictures still have the old proportions.
      const { clientWidth: width, clientHeight: height } = canvas
      // Compares the proportions without a division. For a canvas of 1000 by 600, an old picture
      // of 800 by 600 gives |480000 - 600000| = 120000, more than 2000, and is skipped. A picture
      // of 1001 by 600 gives 600 and passes, so rounding does no harm. A canvas without layout has
      // width 0 and takes any picture.
      if (width > 0 && Math.abs(picture.width * height - picture.height * width) > 2 * Math.max(width, height)) continue
      // Sets the resolution and clears the canvas. The size on the page comes from `#update`, so a
      // picture with more pixels is scaled to fit.
      canvas.width = picture.width
      canvas.height = picture.height
      canvas.getContext('2d')?.drawImage(picture, 0, 0)
      canvas.dataset.drawn = 'yes'
    }
    picture.close()
  }

  #add(window: DeskWindow): Drawn {
    const root = make('section', 'window')
    const content = make('div', 'content')
    const frame = make('div', 'frame')
    root.append(content, frame)
    this.#layer.append(root)
    const drawn: Drawn = { root, content, frame, views: new Map(), window }
    this.#drawn.set(window.id, drawn)

    content.addEventListener('mousedown', (event) => {
      event.preventDefault()
      // A second button pressed during a drag keeps the first window and position. This must be
      // set before `#mouse`, which ignores a later release if nothing is held.
      this.#held ??= { window: window.id, x: drawn.window.bounds.x, y: drawn.window.bounds.y }
      this.#mouse('press', event)
    })
    // The listener must not be passive, or the browser would ignore `preventDefault` and scroll or
    // zoom its own page.
    content.addEventListener(
      'wheel',
      (event) => {
        event.preventDefault()
        const { deltaX, deltaY } = event
        this.#send({ input: { input: 'wheel', window: window.id, ...this.#inside(drawn, event), deltaX, deltaY } })
      },
      { passive: false },
    )
    // Cancelling `dragover` is what makes the browser allow a drop here.
    const hover = (input: 'hover' | 'hover-end', event: DragEvent) => {
      event.preventDefault()
      const { x, y } = this.#inside(drawn, event)
      if (holdsFiles(event)) this.#send({ input: { input, window: window.id, x, y } })
    }
    content.addEventListener('dragover', (event) => hover('hover', event))
    content.addEventListener('dragleave', (event) => {
      // The event also occurs when the pointer passes between the canvases inside the content.
      // Only a target outside, or none, ends the hover.
      if (!content.contains(event.relatedTarget as Node | null)) hover('hover-end', event)
    })
    content.addEventListener('drop', async (event) => {
      event.preventDefault()
      // The position and the dropped items are read before the upload is awaited. The window may
      // move meanwhile, and the items can be read only during the event. Files that could not be
      // stored are missing from `files`, which may be empty.
      const { x, y } = this.#inside(drawn, event)
      const files = await upload(brought(event.dataTransfer))
      this.#send({ input: { input: 'drop', window: window.id, x, y, files } })
    })
    return drawn
  }

  #update(drawn: Drawn): void {
    const { root, content, frame, views, window } = drawn
    const { bounds, state, resizable } = window
    root.hidden = !window.visible || state === 'minimized'
    for (const wide of ['maximized', 'fullscreen'] as const) root.classList.toggle(wide, state === wide)
    root.classList.toggle('focused', window.focused)
    root.setAttribute('aria-label', window.title)
    put(root, { left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height })
    const { x, y, width, height } = window.content
    put(content, { left: x, top: y, width, height })
    content.style.background = window.picture ? `0 0 / 100% 100% url(${window.picture})` : window.background

    const titleHeight = window.content.y
    const { title, buttons } = window
    // The object holds the window values from which the parts are built. The bounds are not among
    // them, because `#drag` reads them at each press.
    redraw(frame, { title, titleHeight, buttons, kind: window.frame, state, resizable }, () => {
      const parts = resizable && state === 'normal' ? this.#edges(drawn) : []
      if (window.frame === 'system' && titleHeight > 0) parts.push(this.#titleBar(drawn, titleHeight))
      if (window.frame === 'buttons' && state !== 'fullscreen') {
        const bar = this.#buttons(drawn, buttons?.height ?? 36)
        bar.style.background = buttons?.color ?? ''
        bar.style.color = buttons?.symbolColor ?? ''
        parts.push(bar)
      }
      return parts
    })

    for (const [contents, canvas] of views) {
      if (window.views.some((view) => view.contents === contents)) continue
      canvas.remove()
      views.delete(contents)
    }
    window.views.forEach((view, order) => {
      // The canvas is kept for as long as the window shows these contents, so its picture survives
      // new states. A new canvas stays blank until `picture` is called.
      let canvas = views.get(view.contents)
      if (!canvas) {
        canvas = make('canvas')
        views.set(view.contents, canvas)
        content.append(canvas)
      }
      canvas.hidden = !view.visible
      put(canvas, { left: view.bounds.x, top: view.bounds.y, width: view.bounds.width, height: view.bounds.height })
      canvas.style.zIndex = String(order)
      canvas.style.borderRadius = `${view.radius}px`
    })
  }

  #titleBar(drawn: Drawn, height: number): HTMLElement {
    const { id, title, state, resizable } = drawn.window
    const bar = make('header', 'title')
    put(bar, { height })
    bar.append(make('span', '', title), this.#buttons(drawn, height))
    bar.addEventListener('pointerdown', (event) => {
      if (event.button !== 0 || (event.target as Element).closest('button')) return
      this.#send({ act: { act: 'activate', window: id } })
      // Only a window in its normal state follows the pointer. Moving leaves the size as it is, so
      // both size changes are 0.
      if (state === 'normal') this.#drag(event, drawn, (x, y) => ({ x, y, width: 0, height: 0 }))
    })
    bar.addEventListener('dblclick', () => {
      if (resizable) this.#toggleMaximized(drawn.window)
    })
    return bar
  }

  #toggleMaximized(window: DeskWindow): void {
    this.#send({ act: { act: window.state === 'maximized' ? 'restore' : 'maximize', window: window.id } })
  }

  #buttons({ window }: Drawn, height: number): HTMLElement {
    const bar = make('div', 'buttons')
    put(bar, { height })
    const add = (name: string, icon: keyof typeof ICONS, onClick: () => void) => {
      const element = button(`caption ${name}`, '', onClick)
      element.setAttribute('aria-label', name)
      element.innerHTML = `<svg viewBox="0 0 10 10"><path d="${ICONS[icon]}"/></svg>`
      bar.append(element)
    }
    add('minimize', 'minimize', () => this.#send({ act: { act: 'minimize', window: window.id } }))
    if (window.resizable) {
      const icon = window.state === 'maximized' ? 'restore' : 'maximize'
      add(icon, icon, () => this.#toggleMaximized(window))
    }
    add('close', 'close', () => this.#send({ act: { act: 'close', window: window.id } }))
    return bar
  }

  /** Makes narrow strips around the window, with which the person resizes it. */
  #edges(drawn: Drawn): HTMLElement[] {
    const edges: HTMLElement[] = []
    // Combines the directions to four sides and four corners, and skips the empty pair. The names
    // also form the cursor, such as `nw-resize`. A side strip leaves 6 pixels free at both ends:
    // at a width of 300 the upper one is 288 wide.
    for (const vertical of ['', 'n', 's']) {
      for (const horizontal of ['', 'w', 'e']) {
        if (!vertical && !horizontal) continue
        const edge = make('div', 'edge')
        const outside = `${-EDGE_PX}px`
        const near = `${EDGE_PX}px`
        edge.style.cursor = `${vertical}${horizontal}-resize`
        edge.style.top = vertical === 'n' ? outside : vertical === 's' ? '100%' : near
        edge.style.left = horizontal === 'w' ? outside : horizontal === 'e' ? '100%' : near
        edge.style.width = horizontal ? near : `calc(100% - ${2 * EDGE_PX}px)`
        edge.style.height = vertical ? near : `calc(100% - ${2 * EDGE_PX}px)`
        // At the left and upper edges, position and size change in opposite ways, so the far edge
        // stays in place. With x 100 and width 300, a drag by -10 gives x 90 and width 310, and
        // the right edge remains at 400.
        edge.addEventListener('pointerdown', (event) =>
          this.#drag(event, drawn, (x, y) => ({
            x: horizontal === 'w' ? x : 0,
            y: vertical === 'n' ? y : 0,
            width: horizontal === 'w' ? -x : horizontal === 'e' ? x : 0,
            height: vertical === 'n' ? -y : vertical === 's' ? y : 0,
          })),
        )
        edges.push(edge)
      }
    }
    return edges
  }

  /** Follows the pointer until the button is released. `change` converts the distance to a change of the bounds. */
  #drag(down: PointerEvent, drawn: Drawn, change: (x: number, y: number) => Rect): void {
    // The bounds at the press are kept, and each move adds the whole distance to them. Adding to
    // the current bounds would count earlier moves twice, since `draw` updates those during the
    // drag.
    const { id, bounds } = drawn.window
    const from = this.#place(down)
    const end = new AbortController()
    const move = (event: PointerEvent) => {
      const to = this.#place(event)
      const by = change(to.x - from.x, to.y - from.y)
      this.#send({
        act: {
          act: 'place',
          window: id,
          bounds: {
            x: bounds.x + by.x,
            y: bounds.y + by.y,
            width: bounds.width + by.width,
            height: bounds.height + by.height,
          },
        },
      })
    }
    document.addEventListener('pointermove', move, { signal: end.signal })
    document.addEventListener('pointerup', () => end.abort(), { signal: end.signal })
  }

  /**
   * Converts a position to one within the content, whose own place is relative to the window. With
   * 250 on the page, a window at 200 and content at 1, x is 49. Outside the content the result may
   * be negative or too large.
   */
  #inside({ window }: Drawn, event: MouseEvent) {
    const { x, y } = this.#place(event)
    return {
      x: x - window.bounds.x - window.content.x,
      y: y - window.bounds.y - window.content.y,
      shift: event.shiftKey,
      control: event.ctrlKey,
      alt: event.altKey,
      meta: event.metaKey,
    }
  }

  /**
   * Sends one 'leave' after the pointer was on a page. While a button is held, the window still
   * gets the moves, so nothing is sent.
   */
  #leave(): void {
    if (!this.#points || this.#held) return
    this.#points = false
    this.#send({ input: { input: 'leave' } })
  }

  #mouse(input: 'press' | 'release' | 'move', event: MouseEvent): void {
    // The button was released outside the browser. Without its release, the page would go on selecting or dragging.
    if (input === 'move' && this.#held && event.buttons === 0) this.#mouse('release', event)
    // Read after the release above, which may have cleared it. The local copy is still needed
    // below when this event is itself the last release.
    const held = this.#held
    const over = [...this.#drawn.values()].find(({ content }) => content.contains(event.target as Node))
    // While a button is held, its window gets the events wherever the pointer is.
    const drawn = held ? this.#drawn.get(held.window) : over
    if (input === 'release' && event.buttons === 0) this.#held = undefined
    if (!drawn) this.#leave()
    if (!drawn && input === 'move') this.#send({ act: { act: 'point', ...this.#place(event) } })
    // A release without a press on some content, for instance after a drag of a title bar, is not
    // sent to a page.
    if (!drawn || (input === 'release' && !held)) return
    this.#points = true
    const inside = this.#inside(drawn, event)
    // Measures from where the window was at the press. If a page moves its window from 100 to 120
    // while the pointer goes from 150 to 170, x would stay 50. With the added 20 it is 70, so the
    // page sees the pointer move.
    if (held) {
      inside.x += drawn.window.bounds.x - held.x
      inside.y += drawn.window.bounds.y - held.y
    }
    const button = input === 'move' ? 'none' : (MOUSE_BUTTONS[event.button] ?? 'none')
    const { buttons } = event
    this.#send({ input: { input, window: drawn.window.id, ...inside, button, buttons, clicks: event.detail } })
  }
}

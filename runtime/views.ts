import type { DeskView, Rect } from './desk/model.ts'
import { deskChanged } from './desk-host.ts'
import { type Preferences, WebContents } from './web-contents.ts'
import type { BaseWindow } from './windows.ts'

/** A part of a window. Its children are stacked in their order, from bottom to top. */
export class View {
  readonly children: View[] = []
  #parent: View | undefined
  #bounds: Rect = { x: 0, y: 0, width: 0, height: 0 }
  #visible = true
  protected background = '#ffffff'
  #radius = 0
  /** The window, which is set only in its root view. */
  window: BaseWindow | undefined
  onBounds: () => void = () => {}

  addChildView(view: View, index?: number): void {
    view.#parent?.removeChildView(view)
    view.#setParent(this)
    this.children.splice(index ?? this.children.length, 0, view)
    view.refresh()
    deskChanged()
  }

  removeChildView(view: View): void {
    const at = this.children.indexOf(view)
    if (at < 0) return
    this.children.splice(at, 1)
    view.#setParent(undefined)
    view.refresh()
    deskChanged()
  }

  #setParent(parent: View | undefined): void {
    this.#parent = parent
  }

  getBounds(): Rect {
    return { ...this.#bounds }
  }

  setBounds(bounds: Rect): void {
    this.#bounds = { ...bounds }
    this.refresh()
    this.onBounds()
    deskChanged()
  }

  getVisible(): boolean {
    return this.#visible
  }

  setVisible(visible: boolean): void {
    this.#visible = visible
    this.refresh()
    deskChanged()
  }

  setBackgroundColor(color: string): void {
    this.background = color
    deskChanged()
  }

  setBorderRadius(radius: number): void {
    this.#radius = radius
    deskChanged()
  }

  /** Returns the window that contains this view. */
  getWindow(): BaseWindow | undefined {
    return this.window ?? this.#parent?.getWindow()
  }

  /** Returns true when the person can see the view, and undefined when it is in no window. */
  isSeen(): boolean | undefined {
    const around = this.window ? this.window.showsPages() : this.#parent?.isSeen()
    return around && this.#visible
  }

  /** Called after a change that the pages in this view must know: their size, or whether they are visible. */
  refresh(): void {
    for (const child of this.children) child.refresh()
  }

  /** Returns all pages in this view, with their places in the window's content. */
  describe(x = 0, y = 0, shown = true): DeskView[] {
    const place = { ...this.#bounds, x: x + this.#bounds.x, y: y + this.#bounds.y }
    const visible = shown && this.#visible
    const own = this.describeContents()
    const below = this.children.flatMap((child) => child.describe(place.x, place.y, visible))
    return own ? [{ ...own, bounds: place, visible, radius: this.#radius }, ...below] : below
  }

  protected describeContents(): Pick<DeskView, 'contents' | 'transparent'> | undefined {
    return undefined
  }
}

/** Returns true for a colour that is not opaque. In `#AARRGGBB`, the first pair is the opacity. */
function isTransparent(color: string): boolean {
  return /^#([0-9a-f]{8})$/i.test(color) && !/^#ff/i.test(color)
}

/** A view that shows a page. */
export class WebContentsView extends View {
  readonly webContents: WebContents

  constructor(options: { webPreferences?: Preferences | undefined } = {}) {
    super()
    this.webContents = new WebContents(options.webPreferences)
    this.webContents.host = {
      focus: (contents) => this.getWindow()?.giveKeyboard(contents),
      takeKeyboard: (contents) => this.getWindow()?.moveKeyboard(contents),
      window: () => this.getWindow(),
      hasFocus: (contents) => this.getWindow()?.hasKeyboard(contents) ?? false,
    }
  }

  override setBackgroundColor(color: string): void {
    super.setBackgroundColor(color)
    this.webContents.page.look.setTransparent(isTransparent(color))
  }

  override refresh(): void {
    super.refresh()
    const { width, height } = this.getBounds()
    if (width > 0 && height > 0) this.webContents.page.look.resize(width, height)
    const seen = this.isSeen()
    if (seen !== undefined) this.webContents.page.look.setVisible(seen)
  }

  protected override describeContents(): Pick<DeskView, 'contents' | 'transparent'> | undefined {
    if (this.webContents.isDestroyed()) return undefined
    return { contents: this.webContents.id, transparent: isTransparent(this.background) }
  }
}

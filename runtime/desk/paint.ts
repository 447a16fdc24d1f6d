import type { Canvas, Image } from '@napi-rs/canvas'
import { canvas } from '../native-image.ts'
import type { DeskWindow, Rect } from './model.ts'

const DESK = '#c9d3dc'
const FRAME = '#eef1f3'
const TEXT = '#1d2329'

/** Returns the picture of a view, by the id of its contents, or of another program's window, by the window's id. */
export type PictureOf = (contents: number) => Canvas | Image | undefined

/** Draws a part of the desk at any scale: the windows as on a screen, but without menus and dialogs. */
export function paint(windows: readonly DeskWindow[], area: Rect, scale: number, pictureOf: PictureOf): Canvas {
  const drawn = canvas().createCanvas(
    Math.max(1, Math.round(area.width * scale)),
    Math.max(1, Math.round(area.height * scale)),
  )
  const context = drawn.getContext('2d')
  const fill = (color: string, { x, y, width, height }: Rect) => {
    context.fillStyle = color
    context.fillRect(x, y, width, height)
  }
  // The size was rounded to whole pixels, so the scale is calculated from it.
  context.scale(drawn.width / area.width, drawn.height / area.height)
  context.translate(-area.x, -area.y)
  fill(DESK, area)
  for (const window of windows) {
    const { bounds, content } = window
    context.save()
    context.translate(bounds.x, bounds.y)
    if (content.y > 0) {
      fill(FRAME, { ...bounds, x: 0, y: 0 })
      context.fillStyle = TEXT
      context.font = '600 13px sans-serif'
      context.fillText(window.title, 12, content.y - 10, bounds.width - 150)
    }
    context.translate(content.x, content.y)
    context.beginPath()
    context.rect(0, 0, content.width, content.height)
    context.clip()
    fill(cssColor(window.background), { ...content, x: 0, y: 0 })
    const whole = window.picture && pictureOf(window.id)
    if (whole) context.drawImage(whole, 0, 0, content.width, content.height)
    for (const view of window.views) {
      const picture = view.visible ? pictureOf(view.contents) : undefined
      if (!picture) continue
      const { x, y, width, height } = view.bounds
      context.save()
      context.beginPath()
      context.roundRect(x, y, width, height, view.radius)
      context.clip()
      context.drawImage(picture, x, y, width, height)
      context.restore()
    }
    context.restore()
  }
  return drawn
}

/** Converts a colour for CSS. Electron writes the opacity first, CSS writes it last. */
function cssColor(color: string): string {
  return color.replace(/^#([0-9a-f]{2})([0-9a-f]{6})$/i, '#$2$1')
}

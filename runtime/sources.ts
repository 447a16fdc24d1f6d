import { setTimeout as sleep } from 'node:timers/promises'
import type { Canvas, Image } from '@napi-rs/canvas'
import type { DeskWindow, Rect } from './desk/model.ts'
import { paint } from './desk/paint.ts'
import { deskHost } from './desk-host.ts'
import { canvas } from './native-image.ts'
import { displayAt, displays, sourceIdOf } from './system.ts'
import { webContents } from './web-contents.ts'

const PICTURE_MS = 1000

/** A source for screen sharing: a display, or a window of this application or of another program. */
export interface Source {
  id: string
  name: string
  /** The id of the display, if the source is a whole one. */
  display?: number
  bounds: Rect
  /** The scale factor of the display. */
  scale: number
  windows: DeskWindow[]
}

function isShown({ visible, state }: DeskWindow): boolean {
  return visible && state !== 'minimized'
}

/** Lists everything that can be shared now, displays first. */
export function listSources(): Source[] {
  const windows = deskHost.state().windows.filter(isShown)
  const screens = displays.map(({ id, bounds, scale }, place) => ({
    id: `screen:${place}:0`,
    name: displays.length > 1 ? `Screen ${place + 1}` : 'Entire Screen',
    display: id,
    bounds,
    scale,
    windows,
  }))
  const single = windows.toReversed().map((window) => ({
    id: sourceIdOf(window.id),
    name: window.title,
    bounds: window.bounds,
    scale: displayAt(window.bounds.x + window.bounds.width / 2, window.bounds.y + window.bounds.height / 2).scale,
    windows: [window],
  }))
  return [...screens, ...single]
}

/** Takes a new picture of each view that the sources show. The returned function draws a source from these pictures. */
export async function photograph(
  sources: readonly Source[],
  scale: number,
): Promise<(source: Source, scale: number) => Canvas> {
  const views = sources.flatMap(({ windows }) =>
    windows.flatMap((window) => window.views.filter((view) => view.visible)),
  )
  const pictures = new Map<number, Image>()
  await Promise.all(
    [...new Set(views.map((view) => view.contents))].map(async (id) => {
      const taken = webContents.fromId(id)?.page.look.picture(scale)
      // A page that is hidden at this moment never answers.
      const picture = await Promise.race([taken, sleep(PICTURE_MS, undefined, { ref: false })])
      if (picture) pictures.set(id, await canvas().loadImage(picture))
    }),
  )
  for (const { id, picture } of sources.flatMap(({ windows }) => windows)) {
    if (picture && !pictures.has(id)) pictures.set(id, await canvas().loadImage(picture))
  }
  return (source, size) => paint(source.windows, source.bounds, size, (id) => pictures.get(id))
}

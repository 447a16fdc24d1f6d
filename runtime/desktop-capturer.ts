import type { SourcesOptions } from 'electron'
import { NativeImage } from './native-image.ts'
import { listSources, photograph, type Source } from './sources.ts'

/** Returns the scale at which a picture of the source fits into this size. No picture is larger than on the screen. */
function fit({ bounds, scale }: Source, { width, height }: { width: number; height: number }): number {
  return Math.min(width / bounds.width, height / bounds.height, scale)
}

export const desktopCapturer = {
  async getSources({ types, thumbnailSize = { width: 150, height: 150 } }: SourcesOptions) {
    const sources = listSources().filter(({ display }) => types.includes(display === undefined ? 'window' : 'screen'))
    const scales = sources.map((source) => fit(source, thumbnailSize))
    const scale = Math.max(0, ...scales)
    const pictureOf = scale > 0 ? await photograph(sources, scale) : undefined
    return sources.map((source, place) => ({
      id: source.id,
      name: source.name,
      display_id: String(source.display ?? ''),
      appIcon: null,
      thumbnail: new NativeImage(pictureOf?.(source, scales[place] ?? 1)),
    }))
  },
}

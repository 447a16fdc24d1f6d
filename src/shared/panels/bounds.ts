import { validZoom } from './arming.ts'
import type { PanelKind } from './contract.ts'
import type { Rect } from './readers.ts'

/** The smallest useful size of each view, in pixels of the page. A smaller view stays hidden. */
const PANEL_MIN_SIZE: Readonly<Record<PanelKind, readonly [width: number, height: number]>> = {
  terminal: [200, 80],
  git: [160, 120],
  editor: [80, 48],
  explorer: [80, 48],
  search: [80, 48],
}

/** By how many pixels views side by side may overlap. */
const OVERLAP_TOLERANCE = 2

/** Converts a rectangle of the site's page to window coordinates, clipped to the visible part of the page. */
export function pageRectToWindow(page: Rect, site: Rect, zoom: number): Rect | undefined {
  if (page.width <= 0 || page.height <= 0) return undefined
  const z = validZoom(zoom)
  const left = Math.max(site.x, site.x + page.x * z)
  const top = Math.max(site.y, site.y + page.y * z)
  const right = Math.min(site.x + site.width, site.x + (page.x + page.width) * z)
  const bottom = Math.min(site.y + site.height, site.y + (page.y + page.height) * z)
  if (right - left < 1 || bottom - top < 1) return undefined
  const x = Math.round(left)
  const y = Math.round(top)
  return { x, y, width: Math.round(right) - x, height: Math.round(bottom) - y }
}

export function bigEnough(kind: PanelKind, { width, height }: Rect, zoom: number): boolean {
  const [minWidth, minHeight] = PANEL_MIN_SIZE[kind]
  const z = validZoom(zoom)
  return width >= Math.floor(minWidth * z) && height >= Math.floor(minHeight * z)
}

export function overlapping(a: Rect, b: Rect, tolerance = OVERLAP_TOLERANCE): boolean {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return width > tolerance && height > tolerance
}

interface Placed {
  readonly id: string
  readonly want: Rect | null
  readonly placedAt: number
}

/** Returns the ids of the views to show. When views overlap, the one that the page placed last is shown. */
export function visibleViews(views: readonly Placed[]): ReadonlySet<string> {
  const shown: Rect[] = []
  const ids = new Set<string>()
  for (const { id, want } of views.toSorted((a, b) => b.placedAt - a.placedAt)) {
    if (!want || shown.some((rect) => overlapping(want, rect))) continue
    shown.push(want)
    ids.add(id)
  }
  return ids
}

/**
 * Decides from computed styles and measured boxes which text a person can really read. It runs inside previewed pages.
 * Text that can't be judged counts as hidden.
 */

/** A linear map: x' = a·x + c·y, y' = b·x + d·y. */
type Linear = readonly [a: number, b: number, c: number, d: number]

/** The combined effect of the styles of an element and its ancestors. */
export interface ChainState {
  readonly opacity: number
  /** In pixels. */
  readonly blur: number
  readonly contrast: number
  /** Null when a transform isn't flat or can't be parsed. */
  readonly linear: Linear | null
  readonly zoom: number
  /** True when the element or an ancestor has a perspective. */
  readonly perspective: boolean
}

/** The computed styles that decide whether an element's text can be read. */
export interface ChainStyle {
  readonly opacity: string
  readonly filter: string
  readonly transform: string
  readonly scale: string
  readonly rotate: string
  readonly translate: string
  readonly zoom: string
  readonly perspective: string
  /** True for inline elements, to which transforms don't apply. */
  readonly inline: boolean
}

export interface SvgPaint {
  readonly fill: string
  readonly fillOpacity: string
  readonly stroke: string
  readonly strokeOpacity: string
  readonly strokeWidth: string
}

interface TextStyle {
  readonly chain: ChainState
  readonly fontSize: string
  readonly color: string
  readonly fillColor: string
  readonly security: string
  readonly svg?: SvgPaint | undefined
  /** The smallest factor by which an SVG drawing is scaled. */
  readonly svgScale?: number | undefined
}

export interface Edges {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/** How many boxes and points may still be measured. `out` is set when that is used up. */
export interface Budget {
  rects: number
  probes: number
  out?: boolean
}

type HiddenReason = 'transform' | 'opacity' | 'blur' | 'tint' | 'security' | 'size' | 'colour' | 'paint'

export const MIN_ALPHA = 0.1
const MIN_TEXT_PX = 6
const MAX_BLUR_PX = 2

const IDENTITY: Linear = [1, 0, 0, 1]
const START: ChainState = { opacity: 1, blur: 0, contrast: 1, linear: IDENTITY, zoom: 1, perspective: false }

/** The state of an element whose ancestors can't be judged. Its text counts as hidden. */
export const DOUBT: ChainState = {
  opacity: 0,
  blur: Number.POSITIVE_INFINITY,
  contrast: 0,
  linear: null,
  zoom: 1,
  perspective: true,
}

const NUMBER = '[+-]?(?:\\d+\\.?\\d*|\\.\\d+)(?:e[+-]?\\d+)?'
const PLAIN_NUMBER = new RegExp(`^(${NUMBER})(%?)$`, 'i')
const PIXELS = new RegExp(`^(${NUMBER})px$`, 'i')
const ANGLE = new RegExp(`^(${NUMBER})(deg|grad|rad|turn)$`, 'i')
const TURNS: Readonly<Record<string, number>> = { deg: Math.PI / 180, rad: 1, grad: Math.PI / 200, turn: 2 * Math.PI }

/** Parses a number or a percentage. Returns NaN for anything else. */
function numberOf(text = ''): number {
  const [, value, percent] = PLAIN_NUMBER.exec(text.trim()) ?? []
  return value === undefined ? Number.NaN : Number(value) / (percent ? 100 : 1)
}

function pixelsOf(text = ''): number {
  return Number(PIXELS.exec(text.trim())?.[1] ?? Number.NaN)
}

function angleOf(text = ''): number {
  const [, value, unit = ''] = ANGLE.exec(text.trim()) ?? []
  return Number(value ?? Number.NaN) * (TURNS[unit.toLowerCase()] ?? Number.NaN)
}

const clamped = (value: number) => Math.min(1, Math.max(0, value))
const isSet = (text: string) => !/^(?:none)?$/i.test(text.trim())

function product(p: Linear, q: Linear): Linear {
  return [p[0] * q[0] + p[2] * q[1], p[1] * q[0] + p[3] * q[1], p[0] * q[2] + p[2] * q[3], p[1] * q[2] + p[3] * q[3]]
}

/** Returns the alpha value of a computed colour, or NaN when it can't be parsed. */
function colorAlpha(text: string, current?: string): number {
  const color = text.trim().toLowerCase()
  if (color === 'transparent') return 0
  if (color === 'currentcolor') return current === undefined ? Number.NaN : colorAlpha(current)
  const parts = /^(?:rgba?|hsla?|hwb|lab|lch|oklab|oklch|color)\(([^()]*)\)$/.exec(color)?.[1]?.split('/')
  if (!parts || parts.length > 2) return Number.NaN
  if (parts.length === 2) return clamped(numberOf(parts[1]))
  const values = parts[0]?.split(',') ?? []
  if (values.length === 4) return clamped(numberOf(values[3]))
  return values.length === 1 || values.length === 3 ? 1 : Number.NaN
}

export function colorHidden(text: string, current?: string): boolean {
  return !(colorAlpha(text, current) >= MIN_ALPHA)
}

export function svgTextPainted(paint: SvgPaint & { readonly color: string }): boolean {
  const alphaOf = (text: string) => {
    const value = text.trim().toLowerCase()
    if (value === 'none') return 0
    return /^(?:url\(|context-)/.test(value) ? Number.NaN : colorAlpha(value, paint.color)
  }
  const opacity = (text: string) => clamped(numberOf(text) || 0)
  const isPainted = (color: string, alpha: string) => alphaOf(color) * opacity(alpha) >= MIN_ALPHA
  if (isPainted(paint.fill, paint.fillOpacity)) return true
  return isPainted(paint.stroke, paint.strokeOpacity) && pixelsOf(paint.strokeWidth) >= 0.5
}

export function filterEffect(filter: string): { opacity: number; blur: number; contrast: number } {
  const text = filter.trim().toLowerCase()
  const effect = { opacity: 1, blur: 0, contrast: 1 }
  if (!isSet(text)) return effect
  if (text.includes('url(')) return { ...effect, blur: Number.POSITIVE_INFINITY }
  for (const [, name, given = ''] of text.matchAll(/([a-z-]+)\(([^()]*)\)/g)) {
    const argument = given.trim()
    if (name === 'blur') {
      const length = argument === '' ? 0 : pixelsOf(argument)
      effect.blur += Number.isNaN(length) ? Number.POSITIVE_INFINITY : Math.max(0, length)
      continue
    }
    const value = argument === '' ? 1 : Math.max(0, numberOf(argument) || 0)
    if (name === 'opacity') effect.opacity *= clamped(value)
    if (name === 'invert') effect.contrast *= Math.abs(1 - 2 * clamped(value))
    if (name === 'contrast' || name === 'brightness') effect.contrast *= value
  }
  return effect
}

/** Returns the scale factor of the direction that the map shrinks most. */
export function minScale([a, b, c, d]: Linear): number {
  if (![a, b, c, d].every(Number.isFinite)) return 0
  const sum = a * a + b * b + c * c + d * d
  const area = Math.abs(a * d - b * c)
  const largest = Math.sqrt((sum + Math.sqrt(Math.max(0, sum * sum - 4 * area * area))) / 2)
  return largest === 0 ? 0 : area / largest
}

/** Returns true when lines of text are parallel to the edges of the screen. */
export function aligned(linear: Linear | null): boolean {
  if (!linear) return false
  const [a, b, c, d] = linear
  return Math.abs(b) + Math.abs(c) <= 0.000001 * (Math.abs(a) + Math.abs(d))
}

function rotation(text: string, perspective: boolean): Linear | null {
  const values = text.trim().split(/\s+/)
  const angle = angleOf(values.pop())
  const named: Readonly<Record<string, readonly number[]>> = { '': [0, 0, 1], x: [1, 0, 0], y: [0, 1, 0], z: [0, 0, 1] }
  const axis = values.length === 3 ? values.map(numberOf) : named[values.join(' ').toLowerCase()]
  const length = axis ? Math.hypot(...axis) : 0
  if (!axis || !(length > 0) || Number.isNaN(angle)) return null
  const [x = 0, y = 0, z = 0] = axis.map((value) => value / length)
  if (perspective && (x !== 0 || y !== 0)) return null
  const co = Math.cos(angle)
  const si = Math.sin(angle)
  const t = 1 - co
  return [co + x * x * t, y * x * t + z * si, x * y * t - z * si, co + y * y * t]
}

function scaling(text: string): Linear | null {
  const values = text.trim().split(/\s+/)
  const x = numberOf(values[0])
  const y = values.length > 1 ? numberOf(values[1]) : x
  return values.length > 3 || Number.isNaN(x) || Number.isNaN(y) ? null : [x, 0, 0, y]
}

function matrix(text: string, perspective: boolean): Linear | null {
  const [, solid, list = ''] = /^matrix(3d)?\(([^()]*)\)$/i.exec(text.trim()) ?? []
  const m = list.split(',').map(numberOf)
  if (m.length !== (solid ? 16 : 6) || m.some(Number.isNaN)) return null
  const at = (place: number) => m[place - 1] ?? Number.NaN
  if (!solid) return [at(1), at(2), at(3), at(4)]
  if (at(4) !== 0 || at(8) !== 0 || at(12) !== 0 || at(16) !== 1) return null
  const isFlat = [3, 7, 9, 10, 15].every((place) => at(place) === 0) && at(11) === 1
  return perspective && !isFlat ? null : [at(1), at(2), at(5), at(6)]
}

/** Returns true when a translation leaves the text's shape as it is. In a perspective, moves along z change it. */
function staysFlat(translate: string, perspective: boolean): boolean {
  const values = translate.trim().split(/\s+/)
  return values.length < 3 || (values.length === 3 && (!perspective || pixelsOf(values[2]) === 0))
}

function ownLinear(style: ChainStyle, perspective: boolean): Linear | null {
  if (style.inline) return IDENTITY
  if (isSet(style.translate) && !staysFlat(style.translate, perspective)) return null
  const steps = [
    isSet(style.rotate) ? rotation(style.rotate, perspective) : IDENTITY,
    isSet(style.scale) ? scaling(style.scale) : IDENTITY,
    isSet(style.transform) ? matrix(style.transform, perspective) : IDENTITY,
  ]
  return steps.reduce((whole, step) => whole && step && product(whole, step), IDENTITY)
}

export function chainStep(parent: ChainState | undefined, style: ChainStyle): ChainState {
  const before = parent ?? START
  const effect = filterEffect(style.filter)
  const opacity = numberOf(style.opacity)
  const zoom = numberOf(style.zoom)
  const own = ownLinear(style, before.perspective)
  return {
    opacity: before.opacity * (Number.isNaN(opacity) ? 1 : clamped(opacity)) * effect.opacity,
    blur: before.blur + effect.blur,
    contrast: before.contrast * effect.contrast,
    linear: before.linear && own && product(before.linear, own),
    zoom: before.zoom * (zoom > 0 ? zoom : 1),
    perspective: before.perspective || isSet(style.perspective),
  }
}

/** Returns why a person can't read the text, or undefined when it can be read. */
export function textHiddenReason(text: TextStyle): HiddenReason | undefined {
  const { chain, color, fillColor, svg, svgScale } = text
  if (!chain.linear) return 'transform'
  if (!(chain.opacity >= MIN_ALPHA)) return 'opacity'
  if (!(chain.blur <= MAX_BLUR_PX)) return 'blur'
  if (!(chain.contrast >= MIN_ALPHA)) return 'tint'
  if (isSet(text.security)) return 'security'
  const scale = Math.min(minScale(chain.linear) * chain.zoom, svgScale ?? Number.POSITIVE_INFINITY)
  if (!((pixelsOf(text.fontSize) || 0) * scale >= MIN_TEXT_PX)) return 'size'
  if (colorHidden(color) || colorHidden(fillColor.trim() || 'currentcolor', color)) return 'colour'
  return svg && !svgTextPainted({ ...svg, color }) ? 'paint' : undefined
}

/** Returns the characters that are visible on the screen. Hidden ones between them become one space. */
export function visibleChars(
  value: string,
  rectOf: (from: number, to: number) => Edges,
  onTop: (x: number, y: number) => boolean,
  clip: Edges,
  axis: 'h' | 'v' | 'any',
  budget: Budget,
): string {
  const isShown = (box: Edges) => {
    if (![box.left, box.top, box.right, box.bottom].every(Number.isFinite)) return false
    const left = Math.max(box.left, clip.left)
    const top = Math.max(box.top, clip.top)
    const right = Math.min(box.right, clip.right)
    const bottom = Math.min(box.bottom, clip.bottom)
    const whole = [box.right - box.left, box.bottom - box.top] as const
    const seen = [right - left, bottom - top] as const
    const isVertical = axis === 'v' || (axis === 'any' && whole[0] > whole[1])
    const [thickness, length] = isVertical ? whole : [whole[1], whole[0]]
    const [seenThickness, seenLength] = isVertical ? seen : [seen[1], seen[0]]
    if (!(thickness >= MIN_TEXT_PX && seenThickness >= Math.max(MIN_TEXT_PX, thickness / 2))) return false
    if (!(seenLength >= 0 && seenLength >= length / 2)) return false
    budget.probes--
    return onTop((left + right) / 2, (top + bottom) / 2)
  }

  let text = ''
  let gap = false
  let at = 0
  for (const character of value) {
    const from = at
    at += character.length
    if (/\s/.test(character)) gap = true
    else if (!/\p{Default_Ignorable_Code_Point}/u.test(character)) {
      if (budget.rects <= 0 || budget.probes <= 0) {
        budget.out = true
        break
      }
      budget.rects--
      if (isShown(rectOf(from, at))) {
        text += gap ? ` ${character}` : character
        gap = false
      } else gap = true
    }
  }
  return gap && text ? `${text} ` : text
}

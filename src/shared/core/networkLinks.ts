import { networkPath } from './networkPath.ts'
import { rulesOf } from './pathRules.ts'

/** The longest way from link to link that is followed. */
const MAX_HOPS = 40

/** The text of the link at a path; `undefined` where there is no link, `null` when its text cannot be read. */
export type LinkReader = (path: string) => string | null | undefined

/**
 * The first link along a path that leads to another network location than the folder, or that cannot be judged; none
 * when the path may be opened. A project can hold links that nobody looked at, and merely resolving one would contact
 * another computer in the person's name: so each is read as text and tested before anything goes through it.
 * Pass the path exactly as it will be opened: after a link, `..` is not where the text makes it seem.
 * The path's components down to `below` are taken as they are.
 */
export function networkLink(
  abs: string,
  readLink: LinkReader,
  folder: string,
  platform: string,
  below?: string,
): string | undefined {
  const rules = rulesOf(platform)
  const trusted = below === undefined ? '' : `${rules.resolve(below)}${rules.sep}`
  const leadsAway = (path: string) => networkPath(path, folder, platform)
  /** Where each link that was met really ends, none while it is being followed. */
  const ends = new Map<string, string | undefined>()

  /** Goes along a path as the system would, `..` after a link included, and says where it ends. */
  const walk = (path: string, inLink: boolean): { end: string } | { refused: string } => {
    const { root } = rules.parse(path)
    let place = root
    for (const name of path.slice(root.length).split(rules.sep)) {
      if (name === '' || name === '.') continue
      if (name === '..') {
        place = rules.dirname(place)
        continue
      }
      const current = rules.join(place, name)
      place = current
      if (!inLink && trusted.startsWith(`${current}${rules.sep}`)) continue
      if (inLink && leadsAway(current)) return { refused: current }
      const text = readLink(current)
      if (text === undefined) continue
      if (text === null) return { refused: current }
      if (!ends.has(current)) {
        if (leadsAway(text)) return { refused: text }
        const holder = rules.dirname(current)
        const target = rules.resolve(holder, text)
        if (leadsAway(target)) return { refused: target }
        if (ends.size >= MAX_HOPS) return { refused: text }
        ends.set(current, undefined)
        // Windows drops `..` from a link's text before it looks at the disk; the others go through what stands before it.
        const written = rules.isAbsolute(text) ? text : `${holder}/${text}`
        const reached = walk(platform === 'win32' ? target : written, true)
        if ('refused' in reached) return reached
        ends.set(current, reached.end)
      }
      const end = ends.get(current)
      if (end === undefined) return { refused: text }
      place = end
    }
    return { end: place }
  }
  const reached = walk(platform !== 'win32' && rules.isAbsolute(abs) ? abs : rules.resolve(abs), false)
  return 'refused' in reached ? reached.refused : undefined
}

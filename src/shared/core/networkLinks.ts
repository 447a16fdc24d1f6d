import { networkPath } from './networkPath.ts'
import { rulesOf } from './pathRules.ts'

/** The maximum number of links that are followed on one path. */
const MAX_HOPS = 40

/** Returns the target text of the link at a path, `undefined` when there is no link, or `null` if it can't be read. */
export type LinkReader = (path: string) => string | null | undefined

/**
 * Returns the first link along a path that leads to another network location than the folder or can't be judged.
 * Returns undefined when the path may be opened. A project can contain links that the person has never checked, and
 * merely resolving one would contact another computer in their name. So each link is read as text and checked before it
 * is followed.
 * Pass the path exactly as it will be opened, because `..` after a link leads to the parent of the link's target. The
 * components down to `below` are trusted and not checked.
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
  /** The real end of each link that was found. Undefined while the link is being followed, which reveals loops. */
  const ends = new Map<string, string | undefined>()

  /** Follows a path as the system does, including `..` after a link, and returns where it ends. */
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
        // Windows resolves `..` in a link's text before it reads the disk. Other systems follow links first.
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

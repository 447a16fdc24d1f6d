import type { TrustBlock } from '../folderTrust.ts'
import { textOf, visible } from './visible.ts'

/** The last name of a path, as it may be shown; the whole path when it has none. */
export function folderName(path: unknown): { text: string; found: boolean } {
  const whole = textOf(path)
  return visible(
    whole
      .split(/[\\/]/)
      .filter((name) => name !== '')
      .at(-1) ?? whole,
  )
}

export interface TrustDetails {
  name: string
  /** Whole paths of what will be trusted besides the folder. */
  outside: string[]
  hidden: boolean
  blocked?: TrustBlock
}

/** A folder and its repository as a question of trust shows them. */
export function trustDetails(folder: string, outside: readonly string[], blocked?: TrustBlock): TrustDetails {
  const name = folderName(folder)
  const paths = outside.map(visible)
  const block = blocked && visible(blocked.path)
  return {
    name: name.text,
    outside: paths.map((path) => path.text),
    hidden: name.found || paths.some((path) => path.found) || block?.found === true,
    ...(blocked && block && { blocked: { reason: blocked.reason, path: block.text } }),
  }
}

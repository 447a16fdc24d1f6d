/**
 * Characters that nobody sees or that turn the reading order: they could make a text read otherwise than it acts. So could
 * accents piled upon one letter, which cover the lines above it: no writing needs more than five.
 */
const HIDDEN =
  /[\u0000-\u0008\u000B-\u001F\u007F-\u009F\u00AD\u061C\u180E\u200B-\u200F\u2028-\u202E\u2060-\u2064\u2066-\u2069\uFEFF\p{Default_Ignorable_Code_Point}\p{Cf}\p{Co}\p{Cn}]|\p{M}(?<=\p{M}{6})/gu

/** Any value as text, nothing as the empty text. Never throws, whatever a peer sends. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return ''
  try {
    return String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/**
 * The form in which a text from outside may be shown: each hidden character as its code, such as ⟨U+202E⟩.
 * `found` tells whether there was any.
 */
export function visible(value: unknown): { text: string; found: boolean } {
  let found = false
  const text = textOf(value).replace(HIDDEN, (character) => {
    found = true
    return `⟨U+${(character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0')}⟩`
  })
  return { text, found }
}

export function hasHidden(value: unknown): boolean {
  return visible(value).found
}

/** A text of at most `max` characters, the last one an ellipsis when something was cut. */
export function cutText(text: string, max: number): string {
  const characters = Array.from(text)
  if (characters.length <= max) return text
  return `${characters
    .slice(0, Math.max(max - 1, 1))
    .join('')
    .trimEnd()}…`
}

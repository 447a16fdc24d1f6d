/**
 * Matches invisible characters and those that change the reading direction, because they can disguise what a text does.
 * Also matches accents after the fifth on one letter: they cover the lines above, and no script needs so many.
 */
const HIDDEN =
  /[\u0000-\u0008\u000B-\u001F\u007F-\u009F\u00AD\u061C\u180E\u200B-\u200F\u2028-\u202E\u2060-\u2064\u2066-\u2069\uFEFF\p{Default_Ignorable_Code_Point}\p{Cf}\p{Co}\p{Cn}]|\p{M}(?<=\p{M}{6})/gu

/** Matches controls, characters that change the reading direction, and the accents after the fifth on one letter. */
const DISGUISING = /[\p{Cc}\p{Bidi_Control}]|\p{M}(?<=\p{M}{6})/gu

/** Returns the code that is shown in place of a hidden character. */
const codeOf = (character: string) =>
  `⟨U+${(character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0')}⟩`

/** Converts any value to text, null and undefined to an empty text. It never throws, even for hostile values. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return ''
  try {
    return String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/**
 * Returns an untrusted text in the form in which it may be shown: each hidden character becomes its code, such as
 * ⟨U+202E⟩. `found` is true when there was one.
 */
export function visible(value: unknown): { text: string; found: boolean } {
  let found = false
  const text = textOf(value).replace(HIDDEN, (character) => {
    found = true
    return codeOf(character)
  })
  return { text, found }
}

/**
 * Returns the name of a file in the form in which it may be shown. The other hidden characters stay, because emoji and
 * some scripts need them.
 */
export function visibleName(name: unknown): string {
  return textOf(name).replace(DISGUISING, codeOf)
}

export function hasHidden(value: unknown): boolean {
  return visible(value).found
}

/** Cuts a text to at most `max` characters. The last one is an ellipsis when something was cut. */
export function cutText(text: string, max: number): string {
  const characters = Array.from(text)
  if (characters.length <= max) return text
  return `${characters
    .slice(0, Math.max(max - 1, 1))
    .join('')
    .trimEnd()}…`
}

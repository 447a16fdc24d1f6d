export type Lang = 'fr' | 'en'

/** A text in both languages, as it is stored: with ordinary spaces, and `{name}` where a caller puts a value. */
export type Text = Readonly<Record<Lang, string>>
export type TextTable = Readonly<Record<string, Text>>

/** The names of the values that a stored text asks for. */
export type PlaceholderOf<S> = S extends `${string}{${infer Name}}${infer Rest}` ? Name | PlaceholderOf<Rest> : never
export type Values<Name extends string = string> = Readonly<Partial<Record<Name, string | number>>>

declare const translated: unique symbol
/** A text in the language of the interface, or one that is told as it came. */
export type Translated = string & { readonly [translated]: true }

/** What somebody else wrote, to be told in their own words. */
export function asWritten(text: string): Translated {
  return text as Translated
}

export const NBSP = '\u00a0'

/** The language of the first French or English tag; French when there is none. */
export function pickLang(tags: readonly (string | null | undefined)[] | null | undefined): Lang {
  for (const tag of tags ?? []) {
    const lower = (tag ?? '').toLowerCase()
    if (lower.startsWith('fr')) return 'fr'
    if (lower.startsWith('en')) return 'en'
  }
  return 'fr'
}

/** Puts the values in literally and once: a value that looks like a placeholder stays what it is. */
export function fillText(text: string, values: Values = {}): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  )
}

/** French leaves no line break before : ; ! ? » or after «. */
export function frenchSpaces(text: string): string {
  return text.replace(/ (?=[:;!?»])|(?<=«) /g, NBSP)
}

/** Keeps the names of the products on one line. */
export function keepNames(text: string): string {
  return text.replace(/\bKivo (?=(?:Desktop|AI|CLI)\b)/g, `Kivo${NBSP}`)
}

export type Lang = 'fr' | 'en'

/** A text in both languages as it is stored: with normal spaces, and with `{name}` for each value. */
export type Text = Readonly<Record<Lang, string>>
export type TextTable = Readonly<Record<string, Text>>

/** The names of the placeholders in a stored text. */
export type PlaceholderOf<S> = S extends `${string}{${infer Name}}${infer Rest}` ? Name | PlaceholderOf<Rest> : never
export type Values<Name extends string = string> = Readonly<Partial<Record<Name, string | number>>>

declare const translated: unique symbol
/** A text that is ready to be shown: translated, or written by someone outside the application. */
export type Translated = string & { readonly [translated]: true }

/** Marks an external text as ready to be shown, without a translation. */
export function asWritten(text: string): Translated {
  return text as Translated
}

export const NBSP = '\u00a0'

/** Returns the language of the first French or English tag, or French when there is none. */
export function pickLang(tags: readonly (string | null | undefined)[] | null | undefined): Lang {
  for (const tag of tags ?? []) {
    const lower = (tag ?? '').toLowerCase()
    if (lower.startsWith('fr')) return 'fr'
    if (lower.startsWith('en')) return 'en'
  }
  return 'fr'
}

/** Replaces each placeholder once. A value that looks like a placeholder is not replaced again. */
export function fillText(text: string, values: Values = {}): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  )
}

/** Adds the non-breaking spaces that French needs before `: ; ! ? »` and after `«`. */
export function frenchSpaces(text: string): string {
  return text.replace(/ (?=[:;!?»])|(?<=«) /g, NBSP)
}

/** Keeps product names on one line. */
export function keepNames(text: string): string {
  return text.replace(/\bKivo (?=(?:Desktop|AI|CLI)\b)/g, `Kivo${NBSP}`)
}

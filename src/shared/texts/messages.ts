import { approvalTexts } from './approval.ts'
import { captureTexts } from './capture.ts'
import { codeTexts } from './code.ts'
import { documentTexts } from './documents.ts'
import { kivobotTexts } from './kivobot.ts'
import {
  asWritten,
  fillText,
  frenchSpaces,
  keepNames,
  type Lang,
  type PlaceholderOf,
  type Text,
  type Translated,
  type Values,
} from './language.ts'
import { menuTexts } from './menus.ts'
import { noticeTexts } from './notices.ts'
import { settingsTexts } from './settings.ts'
import { windowTexts } from './windows.ts'

/** All texts of the application's own windows, menus and notifications, except the welcome page and the panels. */
export const MESSAGES = {
  ...approvalTexts,
  ...captureTexts,
  ...codeTexts,
  ...documentTexts,
  ...kivobotTexts,
  ...menuTexts,
  ...noticeTexts,
  ...settingsTexts,
  ...windowTexts,
} as const

export type MessageKey = keyof typeof MESSAGES
type ValuesOf<K extends MessageKey> = Values<PlaceholderOf<(typeof MESSAGES)[K]['fr']>>

/** Returns the text for a key. A placeholder without a value stays as it is, because some pages fill it in later. */
export function t<K extends MessageKey>(lang: Lang, key: K, values?: ValuesOf<K>): Translated {
  const text: Text | undefined = Object.hasOwn(MESSAGES, key) ? MESSAGES[key] : undefined
  // A key that was built from an unknown code is returned as the text, so that the caller doesn't fail.
  if (!text) return asWritten(key)
  const filled = fillText(text[lang], values)
  return asWritten(keepNames(lang === 'fr' ? frenchSpaces(filled) : filled))
}

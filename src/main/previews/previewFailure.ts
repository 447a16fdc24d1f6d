/*
 * Turns a failed load or a crash of the preview's page into the `failed` event. The network error
 * code picks a reason, and the reason and the language pick the message. A code in no list gives
 * `other`, so a message is always found.
 */
import type { FailureReason, PreviewEvent } from '../../shared/previews/preview.ts'
import { frenchSpaces, type Lang } from '../../shared/texts/language.ts'

const MESSAGES: Readonly<Record<FailureReason, Readonly<Record<Lang, string>>>> = {
  refused: {
    fr: 'Rien ne répond à cette adresse. Le serveur de développement est-il lancé ?',
    en: 'Nothing answers at this address. Is the development server running?',
  },
  unreachable: {
    fr: 'Cette adresse est injoignable. Vérifiez qu’elle est juste et que le service tourne.',
    en: 'This address cannot be reached. Check that it is correct and that the service is running.',
  },
  timeout: {
    fr: 'Cette adresse n’a pas répondu à temps. Le service est peut-être occupé : réessayez.',
    en: 'This address did not answer in time. The service may be busy: try again.',
  },
  blocked: {
    fr: 'Cette page n’a pas été chargée dans l’aperçu : elle a été bloquée.',
    en: 'This page was not loaded in the preview: it was blocked.',
  },
  crashed: {
    fr: 'La page de l’aperçu s’est arrêtée. Rechargez l’aperçu.',
    en: 'The preview page stopped. Reload the preview.',
  },
  other: { fr: 'La page de l’aperçu n’a pas pu se charger.', en: 'The preview page could not load.' },
}

/** Chromium's network error codes. */
const REASONS: readonly (readonly [FailureReason, readonly number[]])[] = [
  ['refused', [-102]],
  ['timeout', [-7, -118]],
  ['unreachable', [-21, -100, -101, -104, -105, -106, -108, -109, -137, -324]],
  ['blocked', [-20, -27, -29, -30]],
]

/** The relay reports a server that is down as a proxy error, which would only confuse the person. */
const PROXY_FAILURES: readonly (number | undefined)[] = [-120, -121]

/** Returns the event for a preview that can't show its page. No code means that the page's process has crashed. */
export function previewFailure(
  code: number | undefined,
  description: string,
  lang: Lang,
): Extract<PreviewEvent, { type: 'failed' }> {
  // Replaces both the code and the description, so the detail doesn't mention the proxy either.
  // The recursion ends after one step, because -102 is not a proxy failure.
  if (PROXY_FAILURES.includes(code)) return previewFailure(-102, 'ERR_CONNECTION_REFUSED', lang)
  // For example, -118 gives `timeout`, while -300 is in no list and gives `other`.
  const reason = code === undefined ? 'crashed' : (REASONS.find(([, codes]) => codes.includes(code))?.[0] ?? 'other')
  const text = MESSAGES[reason][lang]
  const message = lang === 'fr' ? frenchSpaces(text) : text
  // A crash has no code to show, so its event has no `detail`.
  if (code === undefined) return { type: 'failed', reason, message }
  // Limits the description to 200 characters. With an empty one, `trim` removes the leading space,
  // which leaves for example "(-300)".
  return { type: 'failed', reason, message, detail: `${description.slice(0, 200)} (${code})`.trim() }
}

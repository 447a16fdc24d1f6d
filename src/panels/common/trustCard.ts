/*
 * Builds a card whose ask buttons send a trust request through the bridge and show a waiting line
 * until the call ends. The full card can turn into the one-line form in place, but the one-line
 * form has no way back.
 */
import { panelBridge } from './bridge.ts'
import { makeElement, makeIcon, textButton } from './elements.ts'
import { t } from './texts.ts'
import { withErrorToast } from './toast.ts'

/** Creates the card that asks the person to trust the folder, in full or on one line. An event reports their answer. */
export function trustCard(text: string, compact: boolean): HTMLElement {
  const card = makeElement('section', { class: 'trust', role: 'region', 'aria-label': t('trust.title') })
  const waiting = makeElement('p', { role: 'status', text: t('trust.waiting') })
  // Belongs to the card and not to a button, because the compact form brings a new, enabled button
  // while a request may still be running.
  let isAsked = false

  const ask = async (button: HTMLButtonElement) => {
    if (isAsked) return
    isAsked = true
    button.disabled = true
    card.append(waiting)
    await withErrorToast(() => panelBridge.call('requestTrust'))
    // This also runs after a failed request, because `withErrorToast` shows the error instead of
    // throwing it, so the person can ask again.
    isAsked = false
    waiting.remove()
    button.disabled = false
  }
  const askButton = (label: string, style: string) => {
    const button: HTMLButtonElement = textButton(label, () => void ask(button), style, 'lock')
    return button
  }
  const showCompact = () => {
    card.classList.add('compact')
    card.replaceChildren(makeIcon('lock'), makeElement('p', { text }), askButton(t('trust.ask'), 'btn'))
  }

  if (compact) showCompact()
  else {
    card.append(
      makeElement('h2', {}, makeIcon('lock'), t('trust.title')),
      makeElement('p', { text: t('trust.body') }),
      makeElement(
        'div',
        { class: 'buttons' },
        askButton(t('trust.yes'), 'btn primary'),
        textButton(t('trust.later'), showCompact),
      ),
    )
  }
  return card
}

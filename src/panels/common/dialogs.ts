import { PANEL_ARM_MS } from '../../shared/panels/arming.ts'
import { makeElement } from './elements.ts'
import { closeMenu } from './menu.ts'
import { t } from './texts.ts'

interface DialogButton {
  readonly label: string
  readonly value: string
  readonly cls?: string
}

interface DialogOptions {
  /** The element that gets the focus when the dialog opens. */
  readonly focus?: HTMLElement
  /** Receives a function that closes the dialog with a value. */
  onOpen?(settle: (value: string | null) => void): void
}

/** Shows a question. Resolves to the value of the chosen button, or to null when the person dismisses the question. */
function openDialog(
  title: string,
  body: readonly HTMLElement[],
  buttons: readonly DialogButton[],
  { focus, onOpen }: DialogOptions = {},
): Promise<string | null> {
  closeMenu()
  const before = document.activeElement
  const { promise, resolve } = Promise.withResolvers<string | null>()
  let isOpen = true
  const settle = (value: string | null) => {
    if (!isOpen) return
    isOpen = false
    scrim.remove()
    if (before instanceof HTMLElement) before.focus()
    // The buttons of a row are hidden without the focus and can't get it back, so the row gets it.
    if (document.activeElement !== before) before?.closest<HTMLElement>('.row')?.focus()
    resolve(value)
  }

  // The buttons are disabled at first: a click or key that was meant for something else must not answer the question.
  const elements = buttons.map(({ label, value, cls = 'btn' }) =>
    makeElement(
      'button',
      { type: 'button', class: cls, disabled: true, onClick: () => settle(value) },
      makeElement('span', { text: label }),
    ),
  )
  const heading = makeElement('h2', { id: `dialog-${++dialogs}`, text: title })
  const dialog = makeElement(
    'div',
    { class: 'dialog', role: 'dialog', 'aria-modal': 'true', 'aria-labelledby': heading.id, tabindex: -1 },
    heading,
    ...body,
    makeElement('div', { class: 'buttons' }, ...elements),
  )
  const scrim = makeElement('div', { class: 'scrim' }, dialog)
  scrim.addEventListener('mousedown', ({ target }) => {
    if (target === scrim) settle(null)
  })
  dialog.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') keepFocus(event, dialog)
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    settle(null)
  })
  document.body.append(scrim)
  ;(focus ?? dialog).focus()
  onOpen?.(settle)
  setTimeout(() => {
    if (!isOpen) return
    for (const button of elements) button.disabled = false
    dialog.dataset.armed = '1'
    const { activeElement } = document
    if (!focus && (activeElement === dialog || !dialog.contains(activeElement))) elements[0]?.focus()
  }, PANEL_ARM_MS)
  return promise
}

let dialogs = 0

/** Keeps the focus inside the dialog when the person presses Tab, because the page behind it can't be used. */
function keepFocus(event: KeyboardEvent, dialog: HTMLElement): void {
  const stops = [
    ...dialog.querySelectorAll<HTMLElement>('button:not(:disabled), input, textarea, select, [tabindex="0"]'),
  ]
  const [first, last] = [stops[0], stops.at(-1)]
  const { activeElement } = document
  if (!first || !last) event.preventDefault()
  else if (event.shiftKey && (activeElement === first || activeElement === dialog)) {
    event.preventDefault()
    last.focus()
  } else if (!event.shiftKey && activeElement === last) {
    event.preventDefault()
    first.focus()
  }
}

const paragraph = (text: string) => makeElement('p', { text })

export async function confirmDialog(
  title: string,
  text: string,
  ok: string,
  danger = false,
  cancel = t('common.cancel'),
): Promise<boolean> {
  const cls = danger ? 'btn primary danger-fill' : 'btn primary'
  const buttons = [
    { label: cancel, value: '' },
    { label: ok, value: 'ok', cls },
  ]
  return (await openDialog(title, [paragraph(text)], buttons)) === 'ok'
}

interface Choice {
  readonly label: string
  readonly value: string
  readonly primary?: boolean
}

export async function chooseDialog(
  title: string,
  text: string,
  choices: readonly Choice[],
  cancel = t('common.cancel'),
): Promise<string | null> {
  const buttons = choices.map(({ label, value, primary }) => ({ label, value, cls: primary ? 'btn primary' : 'btn' }))
  return (await openDialog(title, [paragraph(text)], [{ label: cancel, value: '' }, ...buttons])) || null
}

interface PromptOptions {
  readonly initial?: string
  /** Returns why the text is invalid, or undefined when it is valid. */
  validate?(text: string): string | undefined
  readonly acceptsEmpty?: boolean
}

/** Asks for one line of text. Resolves to null when the person cancels or enters no valid text. */
export async function promptText(
  title: string,
  label: string,
  { initial = '', validate = () => undefined, acceptsEmpty = false }: PromptOptions = {},
): Promise<string | null> {
  const field = makeElement('input', { class: 'field', spellcheck: 'false', 'aria-label': label, value: initial })
  const error = makeElement('p', { class: 'error', role: 'status' })
  const check = () => {
    const problem = validate(field.value)
    error.textContent = problem ?? ''
    field.classList.toggle('invalid', problem !== undefined)
    if (problem === undefined) field.removeAttribute('aria-invalid')
    else field.setAttribute('aria-invalid', 'true')
    return problem === undefined
  }
  field.addEventListener('input', check)
  const hint = makeElement('p', { class: 'dim', text: label })
  const buttons = [
    { label: t('common.cancel'), value: '' },
    { label: t('common.ok'), value: 'ok', cls: 'btn primary' },
  ]
  const answer = await openDialog(title, [hint, field, error], buttons, {
    focus: field,
    onOpen: (settle) => {
      field.select()
      field.addEventListener('keydown', (event) => {
        if (event.key !== 'Enter' || event.isComposing) return
        event.preventDefault()
        if (check() && field.value.trim() !== '') settle('ok')
      })
    },
  })
  const text = field.value.trim()
  return answer === 'ok' && check() && (text !== '' || acceptsEmpty) ? text : null
}

import type { Modifiers } from '../model.ts'
import type { Send } from '../wire.ts'
import { readPasted } from './clipboard.ts'

function modifiers(event: KeyboardEvent) {
  return { shift: event.shiftKey, control: event.ctrlKey, alt: event.altKey, meta: event.metaKey }
}

/** Returns the text that a key types, if any. Windows reports AltGr as Ctrl and Alt, although it types. */
function typed(event: KeyboardEvent): string | undefined {
  if (event.key === 'Enter') return '\r'
  const command = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph')
  return !command && [...event.key].length === 1 ? event.key : undefined
}

/**
 * Sends the keys of a text field to the application. Accents and input methods need such a field. Composed text is sent
 * as text, everything else as keys.
 */
export function passKeys(field: HTMLTextAreaElement, pass: Send): void {
  // Keys that follow a paste wait until the pasted data has been read.
  let before: Promise<unknown> | undefined
  const send: Send = (message) => {
    if (before) before.then(() => pass(message))
    else pass(message)
  }
  let pasting: ({ key: string; code: string } & Modifiers) | undefined
  const isPaste = ({ code, ctrlKey, metaKey, shiftKey }: KeyboardEvent) =>
    (code === 'KeyV' && (ctrlKey || metaKey)) || (code === 'Insert' && shiftKey)
  const composes = (event: KeyboardEvent) => event.isComposing || event.key === 'Process' || event.key === 'Dead'

  field.addEventListener('keydown', (event) => {
    if (composes(event)) return
    // The browser shows copied data only to the `paste` event, so this key is sent with that event.
    pasting = isPaste(event) ? { key: event.key, code: event.code, ...modifiers(event) } : undefined
    if (pasting) return
    event.preventDefault()
    const text = typed(event)
    const { key, code, repeat } = event
    send({ input: { input: 'key-down', key, code, repeat, ...(text && { text }), ...modifiers(event) } })
  })
  field.addEventListener('paste', (event) => {
    event.preventDefault()
    const stroke = pasting ?? { key: 'v', code: 'KeyV', shift: false, control: true, alt: false, meta: false }
    const read = readPasted(event).catch(() => ({ copied: {} }))
    const turn = Promise.all([read, before]).then(([pasted]) => {
      if (pasted) pass({ input: { input: 'paste', ...pasted, ...stroke } })
      if (before === turn) before = undefined
    })
    before = turn
  })
  field.addEventListener('keyup', (event) => {
    if (composes(event)) return
    const { key, code } = event
    send({ input: { input: 'key-up', key, code, repeat: false, ...modifiers(event) } })
  })
  field.addEventListener('compositionupdate', ({ data }) => {
    send({ input: { input: 'compose', text: data, from: data.length, to: data.length } })
  })
  field.addEventListener('compositionend', ({ data }) => {
    send({ input: { input: 'insert', text: data } })
    field.value = ''
  })
  field.addEventListener('input', (event) => {
    if (!(event instanceof InputEvent) || event.isComposing || event.inputType !== 'insertText') return
    if (event.data) send({ input: { input: 'insert', text: event.data } })
    field.value = ''
  })
}

/** What a pasted text is, before the person decides about it. */
interface PastedText {
  readonly text: string
  /** Without control characters. */
  readonly clean: string
  /** Each line can run a command. */
  readonly hasLines: boolean
  /** Some of them run what stands at the prompt. */
  readonly hasControls: boolean
}

const MARKERS = /\x1b\[20[01]~/g
const MAX_PASSES = 64
const CONTROLS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g

/**
 * Takes out the marks between which a shell takes text as pasted: with one of its own, a text could end that early and have
 * the rest run as if it were typed.
 */
export function sanitizePaste(pasted: string): PastedText {
  let text = pasted
  // Two halves around a mark become one when it goes.
  for (let pass = 0; pass < MAX_PASSES && text.search(MARKERS) >= 0; pass++) text = text.replace(MARKERS, '')
  if (text.search(MARKERS) >= 0) text = text.replaceAll('\x1b', '')
  const clean = text.replace(CONTROLS, '')
  return { text, clean, hasLines: /[\r\n]/.test(text), hasControls: clean !== text }
}

/** A pasted text, and what is risky in it. */
interface PastedText {
  readonly text: string
  /** The text without control characters. */
  readonly clean: string
  /** True when the text has line breaks, so that each line can run a command. */
  readonly hasLines: boolean
  /** True when the text has control characters. Some of them run what stands at the prompt. */
  readonly hasControls: boolean
}

const MARKERS = /\x1b\[20[01]~/g
const MAX_PASSES = 64
const CONTROLS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g

/**
 * Removes the markers that tell a shell where a pasted text begins and ends. A text with its own end marker could make
 * the shell run the rest as if the person had typed it.
 */
export function sanitizePaste(pasted: string): PastedText {
  let text = pasted
  // Removing a marker can join two halves of another one.
  for (let pass = 0; pass < MAX_PASSES && text.search(MARKERS) >= 0; pass++) text = text.replace(MARKERS, '')
  if (text.search(MARKERS) >= 0) text = text.replaceAll('\x1b', '')
  const clean = text.replace(CONTROLS, '')
  return { text, clean, hasLines: /[\r\n]/.test(text), hasControls: clean !== text }
}

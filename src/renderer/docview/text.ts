/** Of a text with some of them, each is laid out only when it comes near the window. */
const LINES_TOGETHER = 100

/** A text as it is written. A log of 80,000 lines would take the browser seconds to lay out as a whole. */
export function drawText(text: string): HTMLElement {
  const block = document.createElement('pre')
  const lines = text.split('\n')
  for (let at = 0; at < lines.length; at += LINES_TOGETHER) {
    const part = document.createElement('div')
    const some = lines.slice(at, at + LINES_TOGETHER)
    part.textContent = some.join('\n')
    // The last line break of a part would have no line of its own.
    if (some.at(-1) === '') part.append('\n')
    part.style.containIntrinsicHeight = `auto ${some.length}lh`
    block.append(part)
  }
  return block
}

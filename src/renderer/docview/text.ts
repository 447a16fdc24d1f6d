/** How many lines form one part of the text. */
const LINES_TOGETHER = 100

/**
 * Draws a plain text. The browser would need seconds to lay out a log of 80,000 lines at once, so the text has parts
 * that are laid out only when they come near the window.
 */
export function drawText(text: string): HTMLElement {
  const block = document.createElement('pre')
  const lines = text.split('\n')
  for (let at = 0; at < lines.length; at += LINES_TOGETHER) {
    const part = document.createElement('div')
    const some = lines.slice(at, at + LINES_TOGETHER)
    part.textContent = some.join('\n')
    // The last line break of a part would not get a line of its own.
    if (some.at(-1) === '') part.append('\n')
    part.style.containIntrinsicHeight = `auto ${some.length}lh`
    block.append(part)
  }
  return block
}

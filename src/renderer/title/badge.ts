const SIZE = 32
const FONT_SIZES = [21, 21, 17, 13]

/** Draws the number for the window's taskbar button. Returns a data URL, or "" when nothing can be drawn. */
export function drawBadge(text: unknown): string {
  try {
    const label = String(text).slice(0, 3)
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = SIZE
    const pen = canvas.getContext('2d')
    if (!pen) return ''
    pen.fillStyle = '#d63a40'
    pen.beginPath()
    pen.arc(SIZE / 2, SIZE / 2, SIZE / 2, 0, 2 * Math.PI)
    pen.fill()
    pen.fillStyle = '#ffffff'
    pen.font = `bold ${FONT_SIZES[label.length]}px 'Segoe UI', system-ui, sans-serif`
    pen.textAlign = 'center'
    pen.textBaseline = 'middle'
    pen.fillText(label, SIZE / 2, SIZE / 2 + 1)
    return canvas.toDataURL('image/png')
  } catch {
    return ''
  }
}

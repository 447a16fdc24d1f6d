/** Makes a PDF with one red page, which is a link as a whole. `onOpen` is a script that runs when it opens. */
export function redPdf(link: string, onOpen = ''): Buffer {
  const action = onOpen && `/OpenAction<</S/JavaScript/JS(${onOpen.replace(/[()\\]/g, '\\$&')})>>`
  const paint = '1 0 0 rg 0 0 400 300 re f'
  const objects = [
    `<</Type/Catalog/Pages 2 0 R${action}>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 300]/Contents 4 0 R/Annots[<</Type/Annot/Subtype/Link/Rect[0 0 400 300]/A<</S/URI/URI(${link})>>>>]>>`,
    `<</Length ${paint.length}>>stream\n${paint}\nendstream`,
  ]
  let text = '%PDF-1.7\n'
  const places = objects.map((object, index) => {
    const place = text.length
    text += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const table = `xref\n0 5\n0000000000 65535 f \n${places.join('')}`
  return Buffer.from(`${text}${table}trailer<</Size 5/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF`)
}

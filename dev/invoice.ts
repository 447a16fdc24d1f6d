/*
 * Paints a sample invoice in French or English on a canvas of fixed size and returns it as PNG
 * data. The texts come from one table with the same fields for both languages, and each is placed
 * at fixed coordinates from top to bottom.
 */
import { createCanvas } from '@napi-rs/canvas'

/** The size of the invoice on the desk. A screenshot can show it, and hide its invented personal data. */
export const INVOICE = { width: 600, height: 500 }

/**
 * Nothing is calculated: the total is a text like the others, so a changed price needs a new total
 * by hand (480 + 190 + 35 = 705).
 */
const TEXTS = {
  fr: {
    title: 'Facture',
    number: 'N° 2041 · 14 mars',
    to: ['Camille Martin', '12 rue des Tilleuls, 69003 Lyon', 'camille.martin@example.com', '01 99 00 12 34'],
    lines: [
      ['Table en chêne', '480,00 €'],
      ['Deux chaises', '190,00 €'],
      ['Livraison', '35,00 €'],
      ['Total', '705,00 €'],
    ],
    pay: 'À régler sous 30 jours par virement :',
    iban: 'IBAN FR14 2004 1010 0505 0001 3M02 606',
  },
  en: {
    title: 'Invoice',
    number: 'No. 2041 · 14 March',
    to: ['Charlie Martin', '12 Lime Street, Leeds LS1 4AB', 'charlie.martin@example.com', '+44 20 7946 0123'],
    lines: [
      ['Oak table', '£480.00'],
      ['Two chairs', '£190.00'],
      ['Delivery', '£35.00'],
      ['Total', '£705.00'],
    ],
    pay: 'To be paid within 30 days by transfer:',
    iban: 'IBAN GB29 NWBK 6016 1331 9268 19',
  },
}

/** Draws the invoice as PNG. */
export function drawInvoice(language: keyof typeof TEXTS): Buffer {
  const { title, number, to, lines, pay, iban } = TEXTS[language]
  const { width, height } = INVOICE
  const canvas = createCanvas(width, height)
  const context = canvas.getContext('2d')
  // Sets the font on each call, so the bold title doesn't affect later lines. `y` is the baseline
  // of the text, not its top.
  const write = (text: string, x: number, y: number, font = '17px sans-serif') => {
    context.font = font
    context.fillText(text, x, y)
  }
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, width, height)
  // Text and lines share this colour. It must change after the background is filled, or they would
  // be white on white.
  context.fillStyle = '#1d2329'
  write(title, 44, 66, 'bold 32px sans-serif')
  write(number, 44, 96)
  for (const [at, line] of to.entries()) write(line, 44, 144 + 26 * at)
  for (const [at, [name = '', price = '']] of lines.entries()) {
    const y = 282 + 34 * at
    context.fillRect(44, y - 24, width - 88, 1)
    write(name, 44, y)
    write(price, width - 150, y)
  }
  write(pay, 44, 436)
  write(iban, 44, 466)
  return canvas.toBuffer('image/png')
}

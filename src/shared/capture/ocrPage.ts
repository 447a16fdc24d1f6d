import type { Rect } from '../site/desktop.ts'
import type { OcrResult } from './ocr.ts'

/** The interface between the main process and the hidden page that recognises text. */

export const OCR_IPC = {
  job: 'kivoai-ocr:job',
  result: 'kivoai-ocr:result',
  ready: 'kivoai-ocr:ready',
} as const

export const OCR_JOB_ID = /^[a-z0-9]{6,32}$/

/** The only object that the page gets from the application. */
export interface KivoaiOcr {
  onJob(callback: (id: string, png: Uint8Array<ArrayBuffer>) => void): void
  result(id: string, result: OcrResult): void
  failed(id: string): void
  ready(): void
}

const SMALL_SIDE = 1800
const LARGEST_SIDE = 4000

/** Returns the factor by which a picture is enlarged before recognition, because small letters are often misread. */
export function ocrUpscale(width: number, height: number): number {
  const side = Math.max(width, height)
  if (side <= 0 || side >= SMALL_SIDE) return 1
  const factor = Math.min(2, LARGEST_SIDE / side)
  return factor > 1.05 ? Math.round(factor * 100) / 100 : 1
}

/** Converts the boxes of a result to those of the original picture, which is `factor` times smaller. */
export function scaleOcrResult({ text, lines }: OcrResult, factor: number): OcrResult {
  const smaller = ({ x, y, width, height }: Rect): Rect => ({
    x: x / factor,
    y: y / factor,
    width: width / factor,
    height: height / factor,
  })
  return {
    text,
    lines: lines.map(({ words }) => ({ words: words.map((word) => ({ ...word, box: smaller(word.box) })) })),
  }
}

import { createWorker, OEM, type Page, PSM, type RecognizeOptions, type Worker } from 'tesseract.js'

import type { OcrLine, OcrResult } from '../shared/capture/ocr.ts'
import type { KivoaiOcr } from '../shared/capture/ocrPage.ts'
import { greyOf, type Piece, pieceOf } from './pieces.ts'
import { inReadingOrder } from './readingOrder.ts'
import { type Layout, type TextBlock, textBlocks } from './textBlocks.ts'

/** Reads one picture after another with the engine's workers. Only the results leave this page. */

declare const kivoaiOcr: KivoaiOcr | undefined

const MOST_WORKERS = Math.min(4, navigator.hardwareConcurrency)
/** The lowest accepted confidence, from 0 to 100. Words below it are mostly no text at all. */
const LEAST_CONFIDENCE = 20
const FEW_LINES = 4
const NARROW_IN_HEIGHTS = 6

const workers: Promise<Worker>[] = []

async function startWorker(): Promise<Worker> {
  const { promise, resolve, reject } = Promise.withResolvers<Worker>()
  const options = {
    workerPath: `${location.origin}/engine-worker.js`,
    corePath: `${location.origin}/tesseract-core-simd-lstm.js`,
    langPath: `${location.origin}/lang`,
    gzip: true,
    cacheMethod: 'none',
    workerBlobURL: false,
    // Without this handler, a worker that can't find its data never reports an error.
    errorHandler: reject,
  }
  createWorker('fra+eng', OEM.LSTM_ONLY, options).then(resolve, reject)
  return promise
}

/** Returns a worker. It starts when it is first needed, and stays for later pictures. */
function workerAt(place: number): Promise<Worker> {
  const worker = workers[place] ?? startWorker()
  workers[place] = worker
  return worker
}

/** Terminates all workers, because their state is unknown after a failure. */
function dropWorkers(): void {
  for (const worker of workers.splice(0)) worker.then((one) => one.terminate()).catch(() => {})
}

function linesOf({ blocks }: Page, { placeOf }: Piece): OcrLine[] {
  const lines = (blocks ?? []).flatMap(({ paragraphs }) => paragraphs.flatMap((paragraph) => paragraph.lines))
  return lines
    .map((line) => ({
      words: line.words
        .filter(({ text, confidence }) => text.trim() !== '' && confidence >= LEAST_CONFIDENCE)
        .map(({ text, bbox: { x0, y0, x1, y1 } }) => ({
          text,
          box: placeOf({ x: x0, y: y0, width: x1 - x0, height: y1 - y0 }),
        })),
    }))
    .filter(({ words }) => words.length > 0)
}

function blocksOf(layout: Layout): TextBlock[] {
  if ('block' in layout) return [layout.block]
  return ('rows' in layout ? layout.rows : layout.columns).flatMap(blocksOf)
}

async function readBlock(worker: Worker, image: ImageBitmap, block: TextBlock): Promise<OcrLine[]> {
  const piece = pieceOf(image, block)
  // In a few lines, or in a column of short numbers, the engine detects no layout and then reads no text.
  const isPlain = block.lines.length < FEW_LINES || block.width < NARROW_IN_HEIGHTS * block.lineHeight
  const mode = isPlain ? PSM.SINGLE_BLOCK : PSM.AUTO
  const options = { tessedit_pageseg_mode: mode } as Partial<RecognizeOptions>
  const { data } = await worker.recognize(piece.file, options, { text: false, blocks: true })
  return linesOf(data, piece)
}

async function read(png: Uint8Array<ArrayBuffer>): Promise<OcrResult> {
  const image = await createImageBitmap(new Blob([png]))
  const layout = textBlocks(greyOf(image))
  if (!layout) return { text: '', lines: [] }
  const found = new Map<TextBlock, OcrLine[]>()
  // The largest blocks come first, so that all workers finish at about the same time.
  const left = blocksOf(layout).sort((a, b) => b.width * b.height - a.width * a.height)
  const work = async (_: unknown, place: number) => {
    const worker = await workerAt(place)
    for (let block = left.shift(); block; block = left.shift()) found.set(block, await readBlock(worker, image, block))
  }
  try {
    await Promise.all(Array.from({ length: Math.min(MOST_WORKERS, left.length) }, work))
  } catch (error) {
    left.length = 0
    dropWorkers()
    throw error
  }
  return inReadingOrder(layout, (block) => found.get(block) ?? [])
}

if (typeof kivoaiOcr !== 'undefined') {
  const host = kivoaiOcr
  let before: Promise<unknown> = Promise.resolve()
  host.onJob((id, png) => {
    before = before
      .then(() => read(png))
      .then((result) => host.result(id, result))
      .catch(() => host.failed(id))
  })
  host.ready()
}

/*
 * Streams 30 pieces of 100,000 bytes, 3,000,000 in all, with a pause of 100 ms after each, so a
 * download takes about three seconds.
 */
import type { ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'

const PIECES = 30
const PIECE = Buffer.alloc(100_000, 'kivo ')
const PIECE_MS = 100

/** Sends a file slowly, so that its download can be watched. */
export async function serveFile(response: ServerResponse): Promise<void> {
  response.writeHead(200, {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': `attachment; filename*=UTF-8''Donn%C3%A9es.bin`,
    'Content-Length': PIECES * PIECE.length,
  })
  // Ends early when the connection is closed.
  for (let piece = 0; piece < PIECES && !response.destroyed; piece++) {
    response.write(PIECE)
    await wait(PIECE_MS)
  }
  response.end()
}

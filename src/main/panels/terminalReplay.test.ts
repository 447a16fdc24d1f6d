/*
 * Checks that modes survive the loss of the output that set them, and that hostile sequences stay
 * cheap.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { TerminalReplay } from './terminalReplay.ts'

/**
 * Two pages exceed the 262,144 characters that are kept, so everything before the second is
 * dropped. One page still fits.
 */
const PAGE = 'x'.repeat(200_000)

// Mouse modes 1000 and 1002 share one entry, so after `1000;1002h` and `1000l` only `1000l`
// remains.
test('modes outlive the output that set them, however that was cut', () => {
  for (const [chunks, start, lacksScreen] of [
    [['\x1b[?1049', 'h\x1b[?1;2004h', PAGE, PAGE], '\x1b[?1049h\x1b[?1h\x1b[?2004h', true],
    [['\x1b[?1049h\x1b=', '\x1b[?1049l', PAGE, PAGE], '\x1b[?1049l\x1b=', false],
    [['\x1b[?1049h\x1b[?25l\x1bc', PAGE, PAGE], 'x', false],
    [['\x1b[?1049h', PAGE], '\x1b[?1049hx', false],
    [['\x1b[?1000;1002h\x1b[?1000l', PAGE, PAGE], '\x1b[?1000lx', false],
  ] as const) {
    const replay = new TerminalReplay()
    for (const chunk of chunks) replay.add(chunk)
    const name = JSON.stringify(chunks.map((chunk) => chunk.slice(0, 30)))
    assert.equal(replay.text.slice(0, start.length), start, name)
    assert.equal(replay.lacksScreen, lacksScreen, name)
  }
})

test('a sequence that never ends takes no more room than other output', () => {
  const replay = new TerminalReplay()
  replay.add('\x1b[')
  for (let at = 0; at < 100; at++) replay.add('0'.repeat(20_000))
  assert.ok(replay.text.length <= 256 * 1024)
})

test('an endless mode number costs no time', () => {
  const replay = new TerminalReplay()
  const began = process.cpuUsage()
  // A mode number has at most four digits, so these 40 leave no mode behind.
  for (const chunk of [`\x1b[?${'1'.repeat(40)}x`, PAGE, PAGE]) replay.add(chunk)
  assert.ok(process.cpuUsage(began).user < 5_000_000)
  assert.equal(replay.text[0], 'x')
})

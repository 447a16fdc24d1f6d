/*
 * Checks the limits at which text stops counting as readable. The first test folds a list of
 * styles into one chain state and compares the reason for hiding. The second replaces layout and
 * hit testing with simple functions, so neither needs a browser.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type Budget,
  type ChainStyle,
  chainStep,
  colorHidden,
  filterEffect,
  svgTextPainted,
  textHiddenReason,
  visibleChars,
} from './pickTextRules.ts'

const PLAIN: ChainStyle = {
  ...{ opacity: '1', filter: 'none', transform: 'none', scale: 'none', rotate: 'none', translate: 'none' },
  ...{ zoom: '1', perspective: 'none', inline: false },
}
/**
 * At 12px a scale of 0.5 gives exactly the 6px minimum and passes, while 0.49 gives 5.88px and
 * fails as 'size'.
 */
const LINE = { fontSize: '12px', color: 'rgb(0, 0, 0)', fillColor: '', security: 'none' }

test('text counts only as far as it can be read', () => {
  const cases: [reason: string | undefined, styles: Partial<ChainStyle>[], text?: Partial<typeof LINE>][] = [
    [undefined, [{}]],
    ['opacity', [{ opacity: '0.5' }, { opacity: '0.19' }]],
    [undefined, [{ opacity: '0.5' }, { opacity: '0.2' }]],
    [undefined, [{ filter: 'blur(2px)' }]],
    ['blur', [{ filter: 'blur(2.5px)' }]],
    ['blur', [{ filter: 'url("#a")' }]],
    ['tint', [{ filter: 'brightness(0)' }]],
    ['tint', [{ filter: 'invert(50%)' }]],
    [undefined, [{ filter: 'invert()' }]],
    [undefined, [{ scale: '0.5' }]],
    ['size', [{ scale: '0.49' }]],
    [undefined, [{ scale: '0.25' }, { zoom: '2' }]],
    [undefined, [{ rotate: '45deg' }]],
    [undefined, [{ rotate: 'x 60deg' }], { fontSize: '12.01px' }],
    ['transform', [{ perspective: '500px' }, { rotate: 'x 60deg' }]],
    [undefined, [{ perspective: '500px', rotate: 'x 10deg' }]],
    ['transform', [{ transform: 'matrix3d(1,0,0,0.1,0,1,0,0,0,0,1,0,0,0,0,1)' }]],
    [undefined, [{ transform: 'perspective(1px)', inline: true }]],
    ['security', [{}], { security: 'disc' }],
    ['colour', [{}], { color: 'rgba(0, 0, 0, 0.05)' }],
    ['colour', [{}], { fillColor: 'transparent' }],
    [undefined, [{}], { color: 'rgb(0 0 0 / 50%)' }],
    ['size', [{}], { fontSize: '5.9px' }],
  ]
  for (const [reason, styles, text] of cases) {
    const start = undefined as ReturnType<typeof chainStep> | undefined
    // The outermost style comes first, and each state is the parent of the next. Opacities of 0.5
    // and 0.19 therefore multiply to 0.095, below the limit of 0.1.
    const chain = styles.reduce((around, style) => chainStep(around, { ...PLAIN, ...style }), start)
    assert.ok(chain)
    assert.equal(textHiddenReason({ ...LINE, ...text, chain }), reason, JSON.stringify([styles, text]))
  }
  assert.equal(colorHidden('red'), true)
  assert.equal(filterEffect('opacity(50%) opacity(0.5)').opacity, 0.25)
  // A gradient's alpha can't be judged, so only the stroke counts here, from 0.5px.
  const gradient = { color: 'rgb(0,0,0)', fill: 'url(#a)', fillOpacity: '1', stroke: 'rgb(0,0,0)', strokeOpacity: '1' }
  assert.equal(svgTextPainted({ ...gradient, strokeWidth: '0.4px' }), false)
  assert.equal(svgTextPainted({ ...gradient, strokeWidth: '0.5px' }), true)
})

test('hidden letters leave one space, and measuring ends with its budget', () => {
  const clip = { left: 0, top: 0, right: 100, bottom: 20 }
  // Each letter is 10 pixels wide. The letter at 30 is not high enough to be read.
  const rectOf = (from: number) => ({ left: from * 10, top: 0, right: from * 10 + 10, bottom: from === 3 ? 5 : 12 })
  const read = (text: string, budget: Budget = { rects: 99, probes: 99 }) =>
    visibleChars(text, rectOf, (x) => x !== 15, clip, 'h', budget)
  // The letter b counts as covered, because the hit test fails at its centre, x = 15.
  assert.equal(read('abcdef'), 'a c ef')
  assert.equal(read('ab'), 'a ')
  assert.equal(read('a\u200bc'), 'ac')
  // The last two letters start at 100 and 110, at or past the clip's right edge, and leave the
  // space at the end.
  assert.equal(read('aaaaaaaaaaaa'), 'a a aaaaaa ')
  const spent = { rects: 1, probes: 9 } as Budget
  // The first letter uses up the only box. The next one ends the reading, and the space before it
  // remains.
  assert.equal(read('a ccc', spent), 'a ')
  assert.equal(spent.out, true)
})

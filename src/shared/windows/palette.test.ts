/*
 * Checks the colour rules with tables of inputs and expected results. `isDarkColor` feeds
 * `colorsFromSite`, whose palette in turn decides the result of `cardSurface`, so a changed luma
 * limit can break all three tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cardSurface, colorsFromSite, DARK, isDarkColor, LIGHT } from './palette.ts'

test('a colour is dark below a luma of 140', () => {
  // Equal parts give their own value as luma: 8C is 140, which is no longer below the limit, and
  // 8b is 139. Short, unprefixed and eight-digit forms are not judged at all.
  for (const [color, dark] of [
    ['#8C8C8C', false],
    ['#8b8b8b', true],
    ['#3d3afc', true],
    ['#abc', undefined],
    ['8b8b8b', undefined],
    ['#8b8b8bff', undefined],
    ['', undefined],
  ] as const) {
    assert.equal(isDarkColor(color), dark, color)
  }
})

test('the palette follows the theme of the site, and the system without one', () => {
  const dark = (color: string) => ({ ...DARK, background: color, side: color })
  for (const [theme, systemDark, palette] of [
    [null, true, DARK],
    [null, false, LIGHT],
    [{ mode: 'dark', color: null }, false, DARK],
    [{ mode: 'other', color: null }, true, DARK],
    [{ mode: 'dark', color: '#ffffff' }, false, DARK],
    [{ mode: 'light', color: '#2b2d31' }, true, LIGHT],
    [{ mode: 'other', color: '#2b2d31' }, false, dark('#2b2d31')],
    [{ mode: 'dark', color: '#000000' }, false, dark('#000000')],
    // The site's default background keeps its own `side` colour.
    [{ mode: 'dark', color: DARK.background }, false, DARK],
    [{ mode: 'light', color: '#ffffff' }, true, { ...LIGHT, background: '#ffffff', side: '#ffffff' }],
  ] as const) {
    assert.deepEqual(colorsFromSite(theme, systemDark), palette, JSON.stringify(theme))
  }
})

test('a card stands out from the page behind it', () => {
  // Mode `other` without a dark system leaves the choice to the colour itself. Thus #f0f0f0 counts
  // as light and gets a white card, while #2b2d31 is dark and is its own card.
  for (const [color, card] of [
    [DARK.background, '#181c3b'],
    ['#000000', '#0e1022'],
    ['#2b2d31', '#2b2d31'],
    ['#ffffff', '#ffffff'],
    ['#f0f0f0', '#ffffff'],
  ] as const) {
    assert.equal(cardSurface(colorsFromSite({ mode: 'other', color }, false)), card, color)
  }
})

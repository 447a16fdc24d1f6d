/*
 * Checks the two helpers of the grid that need no browser.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { columnName, isNumber } from './sheet.ts'

test('columns have the names that workbooks give them', () => {
  // For 52, floor(52 / 26) - 1 = 1 gives B and 52 % 26 = 0 gives A.
  assert.deepEqual([0, 25, 26, 51, 52, 59].map(columnName), ['A', 'Z', 'AA', 'AZ', 'BA', 'BH'])
})

test('a number is told from a text that begins like one', () => {
  for (const text of ['-12', '3,5', '1e-3', ' 7 ', '2.5E+10']) assert.ok(isNumber(text), text)
  for (const text of ['1 000', '12%', '', '1.2.3', 'e3', '2026-12-01']) assert.ok(!isNumber(text), text)
})

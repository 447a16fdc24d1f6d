import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CODE_IPC, DESKTOP_IPC, SHELL, SITE } from './channels.ts'

test('every channel has a name of its own, in the form of its family', () => {
  const names = new Set<string>()
  for (const [family, table, size] of [
    ['kivoai', SITE, 12],
    ['kivoai-shell', SHELL, 19],
    ['kivoai-code', CODE_IPC, 28],
    ['kivoai-desktop', DESKTOP_IPC, 23],
  ] as const) {
    assert.equal(Object.keys(table).length, size, family)
    for (const name of Object.values(table)) {
      assert.match(name, new RegExp(`^${family}:[a-z]+(-[a-z]+)*$`))
      assert.ok(!names.has(name), name)
      names.add(name)
    }
  }
})

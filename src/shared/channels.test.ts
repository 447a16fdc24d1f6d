import assert from 'node:assert/strict'
import { test } from 'node:test'
import { CODE_IPC, DESKTOP_IPC, SHELL, SITE } from './channels.ts'

test('every channel has a name of its own, in the form of its family', () => {
  const names = new Set<string>()
  for (const [family, table] of [
    ['kivoai', SITE],
    ['kivoai-shell', SHELL],
    ['kivoai-code', CODE_IPC],
    ['kivoai-desktop', DESKTOP_IPC],
  ] as const) {
    for (const name of Object.values(table)) {
      assert.match(name, new RegExp(`^${family}:[a-z]+(-[a-z]+)*$`))
      assert.ok(!names.has(name), name)
      names.add(name)
    }
  }
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { doneNotice } from './downloadNotice.ts'

test('a file can be opened from its notice, a program or an active document only shown', async () => {
  for (const [file, does] of [
    ['/home/me/report.pdf', ['open', 'show']],
    ['/home/me/setup.exe', ['show']],
    ['/home/me/page.HTML', ['show']],
  ] as const) {
    const done: string[] = []
    const { actions = [], onClick } = doneNotice('en', file, {
      openPath: async (path) => {
        done.push(`open ${path}`)
        return ''
      },
      showItemInFolder: (path) => void done.push(`show ${path}`),
    })
    for (const { run } of actions) run()
    onClick?.()
    assert.deepEqual(
      done,
      [...does, 'show'].map((what) => `${what} ${file}`),
    )
  }
})

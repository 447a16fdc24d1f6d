/*
 * Checks that a message is accepted when page id, main frame and origin are right together, and
 * refused when one of them is wrong. The tests start from one accepted record and replace single
 * members, so a refusal can be traced to the member that changed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SHELL_ORIGIN } from '../config.ts'
import { isTrustedSender } from './sender.ts'

const origins = ['https://app.site.example', 'http://localhost:5173', SHELL_ORIGIN]
const sound = { senderId: 3, expectedId: 3, frameUrl: 'https://app.site.example/c/1', isMainFrame: true }

test('a message counts only from the expected page, its main frame and an exact origin', () => {
  // Path, query and fragment play no part, because the check compares only protocol and host with
  // the list.
  for (const frameUrl of [sound.frameUrl, 'http://localhost:5173/', `${SHELL_ORIGIN}/about.html?x#y`]) {
    assert.ok(isTrustedSender({ ...sound, frameUrl }, origins), frameUrl)
    assert.equal(isTrustedSender({ ...sound, frameUrl, isMainFrame: false }, origins), false, frameUrl)
    assert.equal(isTrustedSender({ ...sound, frameUrl, senderId: 4 }, origins), false, frameUrl)
    assert.equal(isTrustedSender({ ...sound, frameUrl, expectedId: undefined }, origins), false, frameUrl)
  }
})

test('an address that only looks like an allowed one is refused', () => {
  // The refusals have different causes: a user name or password, a host that differs by a port, a
  // final dot or a letter, another scheme, text that doesn't parse as a full URL, and values that
  // aren't strings, such as a `URL` object.
  for (const frameUrl of [
    'https://me@app.site.example/',
    'https://:secret@app.site.example/',
    'https://app.site.example@evil.example/',
    'https://app.site.example.evil.example/',
    'https://app.site.example./',
    'https://app.site.example:8443/',
    'http://app.site.example/',
    'http://localhost/',
    'https://аpp.site.example/', // a Cyrillic first letter
    'blob:https://app.site.example/1',
    'kivoai-shell://app.evil/',
    'kivoai-shell://app:1/',
    'kivoai-shell://me@app/',
    'kivoai-ocr://app/',
    'kivoai-shell:app/',
    'about:srcdoc',
    'https://app.site.example%2F.evil.example/',
    '/c/1',
    '',
    null,
    undefined,
    new URL('https://app.site.example/'),
  ]) {
    assert.equal(isTrustedSender({ ...sound, frameUrl }, origins), false, String(frameUrl))
  }
})

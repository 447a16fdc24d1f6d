import assert from 'node:assert/strict'
import { test } from 'node:test'
import { windowsSystemExe } from '../../shared/core/systemPaths.ts'
import { appPaths } from './paths.ts'

test('the licences are read beside the archive, everything else inside it', () => {
  const installed = appPaths('/opt/Kivo Desktop/resources/app.asar')
  assert.equal(installed.ocrLicenses, '/opt/Kivo Desktop/resources/app.asar.unpacked/dist/ocr/LICENSES.txt')
  assert.equal(installed.licenses, '/opt/Kivo Desktop/resources/app.asar.unpacked/dist/LICENSES.txt')
  assert.equal(installed.renderer, '/opt/Kivo Desktop/resources/app.asar/dist/renderer')
  assert.equal(appPaths('/work/kivo').ocrLicenses, '/work/kivo/dist/ocr/LICENSES.txt')
})

test('a Windows system program is found without PATH', () => {
  assert.equal(windowsSystemExe('reg.exe', { SystemRoot: '' }), 'C:\\Windows\\System32\\reg.exe')
  assert.equal(windowsSystemExe('reg.exe', { SystemRoot: '', windir: 'D:\\Win' }), 'D:\\Win\\System32\\reg.exe')
})

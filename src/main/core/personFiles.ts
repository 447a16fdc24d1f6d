import fs from 'node:fs'

/**
 * The functions of `node:fs` for paths in the person's folders. Electron's own functions treat a file `x.asar` as a
 * folder, because the application itself lies in such an archive. Electron keeps the original functions in
 * `original-fs`. For a file that is already open, either kind works.
 */
const original = (process.getBuiltinModule('original-fs') as typeof fs | undefined) ?? fs

export const {
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  statSync,
  watch,
  writeFileSync,
} = original

export const { access, copyFile, lstat, mkdir, open, readdir, readFile, rm, rmdir, stat } = original.promises

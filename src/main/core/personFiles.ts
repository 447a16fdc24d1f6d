import fs from 'node:fs'

/**
 * The functions of `node:fs` for paths in the person's folders. Electron's own take a file `x.asar` for a folder, as the
 * application needs it that lies in one; it keeps the original ones under another name. For an open file either will do.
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

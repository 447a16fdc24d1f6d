/*
 * Opens document windows and gives them their colors, position and sessions. Ordinary content is
 * shown in a page session, while a PDF also gets a viewer session whose requests are answered by
 * `pdfs`. That same object is handed to the previews, so both sides work on one set of files.
 */
import { type Session, shell } from 'electron'

import type { Application } from '../application.ts'
import { log } from '../core/log.ts'
import { windowIconPath } from '../core/paths.ts'
import type { FolderDisk } from '../documents/docFile.ts'
import type { DocPreviewsDeps } from '../documents/docPreviews.ts'
import { mayViewerLoad, PdfFiles } from '../documents/pdfFiles.ts'
import { readUpTo } from '../panels/fileContent.ts'
import { FolderPaths } from '../panels/folderPaths.ts'
import { docPageSession, pdfSession } from '../system/docPages.ts'
import { openDocWindow } from '../windows/docWindow.ts'
import { paletteOf } from '../windows/windowColors.ts'

/**
 * Holds no state of its own: `paths` creates a new `FolderPaths` for each folder asked for.
 */
const disk: FolderDisk = { paths: (folder) => new FolderPaths(folder), read: readUpTo }

export function docPreviewsDeps({ context, gestures, windows }: Application): DocPreviewsDeps {
  const { devtools, lang, paths, settings } = context
  const pdfs = new PdfFiles()
  const refused = () => log.warn('aperçu PDF : requête bloquée')
  // Created at first use. Most people never open a document, and the start should not wait for these sessions.
  let pages: Session | undefined
  let viewer: Session | undefined
  // The first PDF creates the viewer session and later ones reuse it, so its request handler is
  // set up only once.
  const pdfAt = (address: string) => {
    viewer ??= pdfSession((request) => pdfs.answer(request), mayViewerLoad, refused)
    return { address, session: viewer }
  }
  // A document can outlive the window it came from. A destroyed window counts as none, because
  // Electron throws when its bounds are read.
  const parentOf = (owner: number) => {
    const win = windows.windowOf(owner)?.win
    return win?.isDestroyed() ? undefined : win
  }
  return {
    lang,
    pdfs,
    disk,
    colors: () => paletteOf(settings.get()),
    boundsOf: (owner) => parentOf(owner)?.getBounds(),
    // `owner` and `pdf` are taken out of the content because the window needs them in another
    // form: a parent window, and an address together with its session.
    openWindow: ({ owner, pdf, ...content }) => {
      pages ??= docPageSession(paths.renderer)
      return openDocWindow({
        ...content,
        parent: parentOf(owner),
        shellSession: pages,
        bridgeScript: paths.shellBridgeScript,
        devtools,
        icon: windowIconPath(paths, process.platform),
        pdf: pdf === undefined ? undefined : pdfAt(pdf),
        onTrustedView: (contents) => gestures.attach(contents),
      })
    },
    gestures,
    showItemInFolder: (path) => shell.showItemInFolder(path),
  }
}

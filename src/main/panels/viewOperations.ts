/*
 * Answers the requests that a panel's view sends, as a table with one entry for each operation
 * name. Each `run` gets a call with the view, its connection, the arguments and the shared stores,
 * and checks or converts the arguments it uses before acting on them. Panel state makes a round
 * trip here: `setState` stores it by folder and kind of panel, and `init` gives it to the next
 * panel of that kind. For editors, the unsaved texts take a separate way through `unsaved` and are
 * merged again in `init`.
 */
import { basename } from 'node:path'
import { recordOf } from '../../shared/core/json.ts'
import { PanelError } from '../../shared/panels/contract.ts'
import { readLines, readOpenFileOptions, terminalTextForPage } from '../../shared/panels/readers.ts'
import { PANEL_STRINGS } from '../../shared/panels/strings.ts'
import { externalUrl } from '../../shared/site/urls.ts'
import type { OperationCall, OperationTable } from './operations.ts'

/**
 * Counted in UTF-16 units, because `slice` applies it to strings: 10,485,760 of them, not bytes.
 */
const MAX_CLIPBOARD = 10 * 1024 * 1024

const textOr = (value: unknown) => (typeof value === 'string' ? value : '')

/** Returns the path of a file. Throws for the project folder itself. */
function fileOf({ conn, args }: OperationCall): string {
  const path = conn.ws.rel(args.path)
  if (path === '') throw new PanelError('Ce n’est pas un fichier.')
  return path
}

/** Returns the state that the last panel of this kind left, for an editor with the unsaved texts. */
function keptState({ conn, view, states, unsaved }: OperationCall): unknown {
  const state = states.get(conn.folder, view.kind)
  // `handOver` also marks this view as the heir of the texts, so another editor doesn't get them
  // while this one is open. Its `dirty` and `bases` come last in the spread and win over fields of
  // the same name in the stored state.
  return view.kind === 'editor' ? { ...recordOf(state), ...unsaved.handOver(conn.folder, view) } : state
}

/** The general operations, most of which all kinds of panels can use. */
export const viewOperations = {
  init: {
    // A pending scope is used up by the first search panel that starts. Other kinds leave it in
    // place, and their answer has no `scope` field.
    run: (call) => {
      const { host, view, conn, trusted } = call
      const { lang, colors } = host.deps
      const { dark, background } = colors()
      const scope = view.kind === 'search' ? conn.pendingScope : null
      if (scope !== null) conn.pendingScope = null
      return {
        kind: view.kind,
        lang,
        platform: process.platform,
        folderName: basename(conn.folder) || conn.folder,
        theme: { dark, background },
        screenReader: host.deps.screenReader(),
        card: view.radius > 0,
        state: keptState(call),
        agentPaths: call.reviews.changes.touched(conn.connId),
        strings: PANEL_STRINGS[lang],
        trusted,
        ...(scope !== null && { scope }),
      }
    },
  },
  requestTrust: {
    gesture: true,
    run: async ({ host, view, trusted }) => {
      if (trusted) return { trusted }
      try {
        return { trusted: (await host.deps.waiting.requestTrust(view.owner, view.connId)).trusted }
      } catch (error) {
        // `||` also replaces an empty error message, so the panel always has a text to show.
        throw new PanelError((error instanceof Error && error.message) || 'Demande refusée.')
      }
    },
  },
  ready: {
    run: ({ connections, view }) => {
      connections.onReady(view)
      return null
    },
  },
  setState: {
    run: ({ states, unsaved, conn, view, args }) => {
      // `keep` takes `dirty` and `bases` out, so `states` gets only the rest. It throws for texts
      // that are too big before anything is stored, which leaves both stores as they were.
      const state = view.kind === 'editor' ? unsaved.keep(conn.folder, view, args.state) : args.state
      states.set(conn.folder, view.kind, state)
      return null
    },
  },
  focusEditor: {
    run: ({ conn, view }) => {
      conn.current[view.kind] = view
      return null
    },
  },
  emit: {
    gesture: true,
    run: (call) => {
      const { host, conn, view, args } = call
      // An editor's question carries its line range, an explorer's only the path. An `ask` from
      // any other kind falls through to the next check and is refused there.
      if (args.type === 'ask' && (view.kind === 'editor' || view.kind === 'explorer')) {
        const lines = view.kind === 'editor' ? readLines(args.startLine, args.endLine) : undefined
        host.toPage(conn, { type: 'ask', reference: { path: fileOf(call), ...lines } })
        return null
      }
      if (args.type !== 'terminal-output' || view.kind !== 'terminal') throw new PanelError('Demande refusée.')
      const text = terminalTextForPage(args.text)
      if (text === '') throw new PanelError('Rien à envoyer : sélectionnez du texte.')
      host.toPage(conn, { type: 'terminal-output', text })
      return null
    },
  },
  clipboardWrite: {
    gesture: true,
    run: async ({ host, args }) => {
      await host.deps.writeClipboard(textOr(args.text).slice(0, MAX_CLIPBOARD))
      return null
    },
  },
  clipboardRead: {
    gesture: true,
    run: async ({ host }) => (await host.deps.readClipboard()).slice(0, MAX_CLIPBOARD),
  },
  openExternal: {
    gesture: true,
    run: ({ host, args }) => {
      const url = externalUrl(args.url)
      // The scheme is checked again after `externalUrl`, so that only http and https addresses
      // reach the system; a `mailto:` address is refused.
      if (!url || !/^https?:/i.test(url)) throw new PanelError('Adresse refusée.')
      host.deps.platform.openExternal(url)
      return null
    },
  },
  reveal: {
    gesture: true,
    run: ({ conn, args }) => {
      conn.ws.reveal(args.path ?? '')
      return null
    },
  },
  open: {
    run: (call) => {
      call.connections.openInEditor(call.conn, { path: fileOf(call), ...readOpenFileOptions(call.args) })
      return null
    },
  },
  revealInTree: {
    run: ({ connections, conn, args }) => {
      const path = conn.ws.rel(args.path)
      // Without a current explorer nothing is revealed, and the call still succeeds.
      if (conn.current.explorer) connections.revealInExplorer(conn, path)
      return null
    },
  },
  copyPath: {
    kinds: ['explorer', 'editor', 'git', 'search'],
    gesture: true,
    run: async ({ host, conn, args }) => {
      const path = conn.ws.rel(args.path)
      // Only the boolean `true` gives the absolute path. Other values, even `'true'` or 1, copy
      // the relative one.
      await host.deps.writeClipboard(args.absolute === true ? conn.ws.resolve(path, { follow: false }).abs : path)
      return null
    },
  },
} satisfies OperationTable

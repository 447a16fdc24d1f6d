/*
 * Answers the file requests of explorer and editor pages, from listing a folder to saving a text.
 * Project paths go to the connection's workspace, `conn.ws`, while `PERSONAL_INSTRUCTIONS` is sent
 * by `shelfOf` to a separate store with the same read, stamp and write methods. Creating a file,
 * trashing and saving in the project run inside `reviews.byPerson`, which gets the affected path
 * along with the action. A rename instead acts first and then passes the old and new path to
 * everything that remembers paths.
 */
import { PanelError, PERSONAL_INSTRUCTIONS } from '../../shared/panels/contract.ts'
import { globOfFolder } from '../../shared/panels/search.ts'
import type { TextEncoding } from '../../shared/panels/text.ts'
import { agentBaseline, gitBaseline } from './earlierVersion.ts'
import { gitLetters } from './gitOperations.ts'
import type { PanelConn } from './host.ts'
import type { OperationCall, OperationTable } from './operations.ts'
import { PersonalFile } from './personalFile.ts'

/**
 * Compared with `text.length`, so the limit is 67,108,864 UTF-16 units, not bytes. A text of that
 * length takes about 128 MiB when it is saved as UTF-16.
 */
const MAX_TEXT = 64 * 1024 * 1024
const WRITABLE = ['utf8', 'utf8bom', 'utf16le', 'utf16be'] satisfies TextEncoding[]

/** Returns the store of a document: the project, or the person's own instructions after the Code page opened them. */
function shelfOf({ host, conn, args }: OperationCall): PersonalShelf | PanelConn['ws'] {
  if (args.path !== PERSONAL_INSTRUCTIONS) return conn.ws
  if (!conn.personalOpen) throw new PanelError('Ouvrez vos consignes depuis la page Code.')
  const file = new PersonalFile(host.deps.personalInstructions())
  return {
    read: () => file.read(),
    stamp: () => file.stamp(),
    // Drops the path, because the `PersonalFile` is already bound to its one file. The other
    // arguments keep their order.
    write: (_path, ...rest) => file.write(...rest),
  }
}

type PersonalShelf = Pick<PanelConn['ws'], 'read' | 'stamp' | 'write'>

/** The file operations of the explorer and the editor. */
export const fileOperations = {
  searchIn: {
    kinds: ['explorer'],
    run: ({ host, conn, view, args }) => {
      const include = globOfFolder(conn.ws.rel(args.path))
      const search = conn.views.find(({ kind }) => kind === 'search')
      // Without an open search view nothing can receive the scope yet, so it is kept on the
      // connection. The shortcut is sent to the page in both cases.
      if (search) host.toView(search, { type: 'scope', include })
      else conn.pendingScope = include
      host.toPage(conn, { type: 'shortcut', panelId: view.id, action: 'search' })
      return null
    },
  },
  list: {
    kinds: ['explorer'],
    run: ({ conn, args }) => conn.ws.list(args.dir ?? '', args.showIgnored === true),
  },
  decorations: {
    kinds: ['explorer', 'editor'],
    run: async (call) => {
      const { conn, reviews, trusted, view } = call
      // An editor calls this only to make `gitLetters` report the number of changes to the page. An open explorer or
      // git view causes that report already.
      const isCounted = view.kind === 'editor' && conn.views.some(({ kind }) => kind === 'explorer' || kind === 'git')
      // An empty `git` doesn't mean that nothing changed: an untrusted folder gets it too, without
      // a call of `gitLetters`.
      return { agent: reviews.changes.touched(conn.connId), git: trusted && !isCounted ? await gitLetters(call) : {} }
    },
  },
  createFile: {
    kinds: ['explorer'],
    gesture: true,
    run: async ({ connections, reviews, conn, view, args }) => {
      const path = await reviews.byPerson(conn, [conn.ws.rel(args.path)], () => conn.ws.createFile(args.path))
      connections.openInEditor(conn, { path })
      connections.writeNext(conn, view)
      return path
    },
  },
  createDir: { kinds: ['explorer'], gesture: true, run: ({ conn, args }) => conn.ws.createDir(args.path) },
  rename: {
    kinds: ['explorer'],
    gesture: true,
    run: async ({ host, connections, reviews, states, unsaved, conn, args }) => {
      const from = conn.ws.rel(args.path)
      // Must succeed before the calls below. If it throws, they are skipped and everything keeps
      // the old path. They receive the path that the workspace returns, not the name that was
      // typed.
      const to = await conn.ws.rename(from, args.name)
      reviews.changes.renamed(conn.folder, from, to)
      connections.renamed(conn.ws, from, to)
      states.renamed(conn.folder, from, to)
      unsaved.renamed(conn.folder, from, to)
      host.toEditorsOf(conn.ws, { type: 'renamed', from, to })
      return to
    },
  },
  trash: {
    kinds: ['explorer'],
    gesture: true,
    run: async ({ host, reviews, conn, args }) => {
      const path = conn.ws.rel(args.path)
      await reviews.byPerson(conn, [path], () => conn.ws.trash(path))
      host.toEditorsOf(conn.ws, { type: 'deleted', path })
      return null
    },
  },

  read: { kinds: ['editor'], run: (call) => shelfOf(call).read(call.args.path) },
  stamp: { kinds: ['editor'], run: async (call) => (await shelfOf(call).stamp(call.args.path)) ?? null },
  write: {
    kinds: ['editor'],
    gesture: true,
    run: (call) => {
      const { ws } = call.conn
      const { path, text, expected, force } = call.args
      // Returns the entry of the list and not the page's value, which gives it a known type. Any
      // other value gives undefined and is refused.
      const encoding = WRITABLE.find((one) => one === call.args.encoding)
      if (!encoding) throw new PanelError('Encodage non pris en charge.')
      if (typeof text !== 'string' || text.length > MAX_TEXT) throw new PanelError('Contenu invalide.')
      // An `expected` that isn't a string counts as not given.
      const replaces = typeof expected === 'string' ? expected : undefined
      const write = () => shelfOf(call).write(path, text, encoding, replaces, force === true)
      if (path === PERSONAL_INSTRUCTIONS) return write()
      // Resolving comes first, so a refused path throws before `byPerson` starts. If `docs/a.md`
      // is a link to `src/a.md`, `byPerson` gets `src/a.md`, the file whose content changes.
      // Without a link, `targetOf` returns undefined and `place.rel` is used.
      const place = ws.resolve(ws.rel(path))
      return call.reviews.byPerson(call.conn, [ws.targetOf(place) ?? place.rel], write)
    },
  },
  baseline: {
    kinds: ['editor'],
    // Any source other than `agent`, also a missing one, gets the git version.
    run: (call) => (call.args.source === 'agent' ? agentBaseline(call) : gitBaseline(call)),
  },
} satisfies OperationTable

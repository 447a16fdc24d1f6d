import { type JsonRecord, recordOf } from '../../shared/core/json.ts'
import { PanelError, type PanelKind } from '../../shared/panels/contract.ts'
import type { OperationResult, PanelOperation } from '../../shared/panels/operations.ts'
import type { PanelConnections } from './connections.ts'
import type { PanelConn, PanelHost, PanelView } from './host.ts'
import type { PanelInput } from './input.ts'
import type { Reviews } from './reviews.ts'
import type { Searches } from './searches.ts'
import type { PanelTerminals } from './terminalViews.ts'
import type { UnsavedTexts } from './unsavedTexts.ts'
import type { ViewStates } from './viewState.ts'

export interface PanelServices {
  readonly host: PanelHost
  readonly input: PanelInput
  readonly connections: PanelConnections
  readonly states: ViewStates
  readonly unsaved: UnsavedTexts
  readonly searches: Searches
  readonly reviews: Reviews
  readonly terminals: PanelTerminals
}

/** One request of a view, and all that serves it. */
export interface OperationCall extends PanelServices {
  readonly view: PanelView
  readonly conn: PanelConn
  /** As the page sent them. */
  readonly args: JsonRecord
  readonly trusted: boolean
  /** Uses the person's last input for this, or refuses. Only for rows that have something to look at before. */
  takeGesture(): void
}

export interface OperationRow<Result = unknown> {
  /** Any kind of view without. */
  readonly kinds?: readonly PanelKind[]
  /** Refused in a folder that is not trusted. */
  readonly trusted?: true
  /** The person has to have asked for it in that very view. */
  readonly gesture?: true
  run(call: OperationCall): Result | Promise<Result>
}

export type OperationTable = { readonly [Op in PanelOperation]?: OperationRow<OperationResult<Op>> }

const UNTRUSTED_PANEL = 'Ce dossier n’est pas de confiance : Git et le terminal attendent votre accord.'

/** Puts a view's request through everything that must hold for it, and runs it. */
export async function runOperation(
  services: PanelServices,
  table: OperationTable,
  view: PanelView,
  { op, args: sent }: { op?: unknown; args?: unknown },
): Promise<unknown> {
  const conn = services.host.connOf(view)
  const name = typeof op === 'string' ? op : ''
  const row: OperationRow | undefined = Object.hasOwn(table, name) ? table[name as PanelOperation] : undefined
  if (!row) throw new PanelError('Demande inconnue.')
  if (row.kinds && !row.kinds.includes(view.kind)) throw new PanelError('Demande refusée.')
  const trusted = services.host.deps.trust.isTrusted(conn.folder)
  if (row.trusted && !trusted) throw new PanelError(UNTRUSTED_PANEL)
  const args = recordOf(sent)
  const takeGesture = () => services.input.take(view, name, args)
  // Before anything is waited for: two requests that one click carries must not both pass.
  if (row.gesture) takeGesture()
  return (await row.run({ ...services, view, conn, args, trusted, takeGesture })) ?? null
}

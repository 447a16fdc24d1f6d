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

/** A request of a view, with the services that its handler may use. */
export interface OperationCall extends PanelServices {
  readonly view: PanelView
  readonly conn: PanelConn
  /** The arguments as the view sent them, not yet validated. */
  readonly args: JsonRecord
  readonly trusted: boolean
  /** Uses the person's last input for this operation, or throws. Most operations set `gesture` instead. */
  takeGesture(): void
}

export interface OperationRow<Result = unknown> {
  /** The kinds of views that may send the request. Without it, all may. */
  readonly kinds?: readonly PanelKind[]
  /** True when the folder must be trusted. */
  readonly trusted?: true
  /** True when the person must have just clicked or typed in the view that sends the request. */
  readonly gesture?: true
  run(call: OperationCall): Result | Promise<Result>
}

export type OperationTable = { readonly [Op in PanelOperation]?: OperationRow<OperationResult<Op>> }

const UNTRUSTED_PANEL = 'Ce dossier n’est pas de confiance : Git et le terminal attendent votre accord.'

/** Checks whether the view may send the request, and runs the operation. */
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
  // There is no `await` before this line, so two requests can't both use the same click.
  if (row.gesture) takeGesture()
  return (await row.run({ ...services, view, conn, args, trusted, takeGesture })) ?? null
}

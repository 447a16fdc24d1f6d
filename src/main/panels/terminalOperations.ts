/*
 * Connects each request of a terminal panel to a method of the terminal manager. The arguments go
 * on as they came, because those methods take unknown values.
 */
import { PanelError } from '../../shared/panels/contract.ts'
import type { OperationTable } from './operations.ts'

const kinds = ['terminal'] as const

export const terminalOperations = {
  termList: { kinds, run: ({ terminals, view, trusted }) => ({ ...terminals.list(view), trusted }) },
  termCreate: {
    kinds,
    trusted: true,
    run: ({ conn, terminals, view, args, takeGesture }) => {
      // Without a claim, this stops the request before the gesture is used up and before a shell
      // starts.
      if (!view.keyClaim) throw new PanelError('Cliquez dans le terminal pour le démarrer.')
      takeGesture()
      return terminals.create(view, conn.folder, args.cols, args.rows)
    },
  },
  termResize: {
    kinds,
    run: ({ terminals, view, args }) => {
      terminals.resize(view, args.id, args.cols, args.rows)
      return null
    },
  },
  termClose: {
    kinds,
    gesture: true,
    run: ({ terminals, view, args }) => {
      terminals.close(view, args.id)
      return null
    },
  },
  termDrawn: {
    kinds,
    run: ({ terminals, view, args }) => {
      terminals.onDrawn(view, args.id, args.length)
      return null
    },
  },
} satisfies OperationTable

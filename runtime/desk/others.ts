import { readFileSync } from 'node:fs'
import { deskChanged } from '../desk-host.ts'
import type { DeskWindow, Rect } from './model.ts'

/** Windows of other programs: still pictures below the application's windows, for tests that capture the screen. */
export const others: DeskWindow[] = []

export function openOther(title: string, file: string, bounds: Rect): void {
  others.push({
    id: -others.length - 1,
    title,
    bounds,
    content: { x: 0, y: 0, width: bounds.width, height: bounds.height },
    visible: true,
    state: 'normal',
    focused: false,
    onTop: false,
    frame: 'none',
    background: '#ffffff',
    picture: `data:image/png;base64,${readFileSync(file, 'base64')}`,
    resizable: false,
    unlisted: true,
    views: [],
  })
  deskChanged()
}

import type { Net } from 'electron'
import { system } from './system.ts'

export const net = {
  isOnline: () => system.online,
} satisfies Partial<Net>

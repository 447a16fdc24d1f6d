import { isRecord, recordOf } from '../../shared/core/json.ts'
import { isStep, type StepId } from '../../shared/onboarding/welcome.ts'

/** What the welcome assistant remembers, and what the person chose in the installer. */

export type StepMark = 'done' | 'skipped'

export interface OnboardingRecord {
  readonly version: 1
  /** True when the assistant was opened at least once. */
  readonly seen: boolean
  /** When the person pressed the assistant's last button. */
  readonly finishedAt: number | null
  readonly steps: Readonly<Partial<Record<StepId, StepMark>>>
  /** The id of the installation whose choices were applied. */
  readonly installerApplied: string | null
}

const MAX_INSTALLER_ID = 64

export function sanitizeRecord(value: unknown): OnboardingRecord {
  const { seen, finishedAt, steps, installerApplied } = recordOf(value)
  const marks = Object.entries(recordOf(steps)).filter(
    ([step, mark]) => isStep(step) && (mark === 'done' || mark === 'skipped'),
  )
  return {
    version: 1,
    seen: seen === true,
    finishedAt: typeof finishedAt === 'number' && Number.isFinite(finishedAt) ? finishedAt : null,
    steps: Object.fromEntries(marks),
    installerApplied:
      typeof installerApplied === 'string' && installerApplied.length <= MAX_INSTALLER_ID ? installerApplied : null,
  }
}

const KIVO_STATES = ['installed', 'kept', 'skipped', 'failed', 'unavailable'] as const
const GIT_STATES = ['present', 'installed', 'skipped', 'failed', 'no-winget', 'declined'] as const

export interface InstallerChoices {
  /** The id of the installation. Each one has a new id. */
  readonly id: string
  readonly protocol: boolean
  readonly autostart: boolean
  readonly desktopShortcut: boolean
  readonly kivoCli: (typeof KIVO_STATES)[number] | 'unknown'
  readonly git: (typeof GIT_STATES)[number] | 'unknown'
}

const INSTALLER_ID = /^[\w:.-]{1,64}$/

function flag(value: unknown, otherwise: boolean): boolean {
  if (value === true || value === 1 || value === '1') return true
  return value === false || value === 0 || value === '0' ? false : otherwise
}

/** Returns the choices that the installer saved, or nothing if they are not valid. */
export function readInstallerChoices(value: unknown): InstallerChoices | undefined {
  if (!isRecord(value)) return undefined
  const { id, protocol, autostart, desktopShortcut, kivoCli, git } = value
  if (typeof id !== 'string' || !INSTALLER_ID.test(id)) return undefined
  return {
    id,
    protocol: flag(protocol, true),
    autostart: flag(autostart, false),
    desktopShortcut: flag(desktopShortcut, true),
    kivoCli: KIVO_STATES.find((state) => state === kivoCli) ?? 'unknown',
    git: GIT_STATES.find((state) => state === git) ?? 'unknown',
  }
}

import type { CloudTone } from './presentation'

/** What is normal stays grey. */
export const TONE_MARKS = {
  local: { fill: 'open', tone: 'neutral' },
  pending: { fill: 'half', tone: 'warning' },
  archived: { fill: 'empty', tone: 'warning' },
  syncing: { fill: 'busy', tone: 'primary' },
  error: { fill: 'failed', tone: 'danger' },
  synced: { fill: 'full', tone: 'neutral' },
} as const satisfies Record<CloudTone, object>

import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

export async function measureRecords(): Promise<Figure[]> {
  const json = JSON.stringify(createLargeWorkspace())
  const times = await sideBySide(11, {
    reference: () => timed(() => JSON.parse(json)),
    measured() {
      // Parsed anew, since records that were normalized before are recognised.
      const stored: unknown = JSON.parse(json)
      return timed(() => normalizeWorkspacePayload(stored))
    },
  })
  return [{ name: 'Normalizing 50 books', ...times, against: 'to parse their JSON', atMost: 1 }]
}

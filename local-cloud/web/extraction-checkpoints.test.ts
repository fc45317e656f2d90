/*
 * Tests the save handler alone, on an in-memory database with a stubbed answer.
 */
import { openDatabase } from '@main/support/sqlite'
import { expect, it } from 'vitest'
import type { WebRequest } from './backend'
import { createExtractionCheckpoints } from './extraction-checkpoints'

it('advances a run only from the state that is stored, and never another run', async () => {
  const { save } = createExtractionCheckpoints(openDatabase(':memory:'))
  const key = { projectId: 'p1', assetType: 'props' }
  const send = (id: string, revision: number, terms: object) => {
    const fields = { ...key, run: { ...key, id, revision }, ...terms }
    return save({ account: { id: 'a1' }, fields, answer: { json: async () => {} } } as unknown as WebRequest)
  }
  await send('first', 1, { allowNewRun: true })
  await send('first', 2, { expectedRevision: 1 })
  // The stored run is at revision 2 by now, so an advance from 1 matches no row.
  await expect(send('first', 2, { expectedRevision: 1 })).rejects.toMatchObject({ status: 409 })
  // Another page has started anew, and its run is at the same revision.
  await send('second', 2, { allowNewRun: true })
  // The expected revision fits, but the stored id is 'second', so the id alone causes the refusal.
  await expect(send('first', 3, { expectedRevision: 2 })).rejects.toMatchObject({ status: 409 })
})

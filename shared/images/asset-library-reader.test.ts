/*
 * Drives the asset library reader with reads that the test answers by hand, so that it can
 * invalidate, revoke or dispose while one is in flight and then compare what was published.
 */
import { expect, test } from 'vitest'
import { type AssetLibrarySnapshotResult, createWebAssetLibraryReader } from './asset-library-reader'

const snapshot = { nodes: [{ id: 'n' }], media: [], refs: [] }
/**
 * An immediate runs after the queued microtasks, so by then the reader has started its read or
 * dealt with the answer.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve))

async function startReading() {
  const reads: ((result: AssetLibrarySnapshotResult) => void)[] = []
  const published: unknown[] = []
  const reader = createWebAssetLibraryReader(
    'p1',
    () => new Promise((resolve) => reads.push(resolve)),
    (library) => published.push(library),
  )
  reader.invalidate()
  await settled()
  const answer = (result: Partial<AssetLibrarySnapshotResult> = {}) => {
    // Answers the latest read. Resolving one that was already answered has no effect.
    reads.at(-1)?.({ success: true, cloudProjectId: 'cp', snapshot, ...result })
    return settled()
  }
  return { reader, reads, published, answer }
}

test('changes during a read lead to one more read, and only its result is shown', async () => {
  const { reader, reads, published, answer } = await startReading()
  for (let count = 0; count < 3; count++) reader.invalidate()
  // This result is held back because the three calls have left another read pending.
  await answer()
  expect(published).toEqual([])
  await answer()
  expect(reads).toHaveLength(2)
  expect(published).toEqual([{ ...snapshot, cloudProjectId: 'cp' }])
})

// Revoking publishes the one null. The first read then belongs to an older generation, and the
// second is answered after disposal, so neither snapshot appears.
test('a read in flight is dropped once access is lost or the reader is disposed', async () => {
  const { reader, reads, published, answer } = await startReading()
  reader.revokeAccess()
  await answer()
  reader.invalidate()
  await settled()
  reader.dispose()
  await answer()
  expect(reads).toHaveLength(2)
  expect(published).toEqual([null])
})

// Lost access alone publishes null. A server error, a skipped read, an answer for another project
// and a malformed list leave the shown library untouched.
test.each([
  [{ success: false, status: 403 }, [null]],
  [{ success: false, status: 500 }, []],
  [{ skipped: true }, []],
  [{ projectId: 'p2' }, []],
  [{ snapshot: { ...snapshot, media: [null] } }, []],
])('the answer %j publishes %j', async (result, expected) => {
  const { published, answer } = await startReading()
  await answer(result)
  expect(published).toEqual(expected)
})

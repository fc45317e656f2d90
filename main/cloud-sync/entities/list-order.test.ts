import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { openBoundWorkspace } from '../testing'
import { applyListOrderOfCloud, noteListOrderOfCloud, readListOrder, readListOrderToSend } from './list-order'

it('sends an order only when it is news of a record that is here', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id }))
  const { db } = await openBoundWorkspace('personal', aPayload({ chapters }))
  function sentWhileCloudHas(...known: string[]) {
    noteListOrderOfCloud(db, 'p1', { ...readListOrder(db, 'p1'), chapters: known })
    return readListOrderToSend(db, 'p1')?.chapters
  }
  expect(sentWhileCloudHas('c1', 'elsewhere', 'c2')).toBeUndefined()
  expect(sentWhileCloudHas('c2', 'c1')).toEqual(['c1', 'c2'])
  expect(sentWhileCloudHas('c1')).toEqual(['c1', 'c2'])
})

it.each([
  ['others have only added', ['c1', 'c2', 'c3', 'new'], ['c3', 'new', 'c1', 'c2']],
  ['others have arranged them, too', ['c2', 'c1', 'c3', 'new'], ['c2', 'c1', 'c3', 'new']],
])('chapters that were arranged here stay so while %s', async (_, ofCloud, expected) => {
  const chapters = ['c3', 'c1', 'c2', 'new'].map((id) => aChapter({ id }))
  const { db } = await openBoundWorkspace('team', aPayload({ chapters }))
  noteListOrderOfCloud(db, 'p1', { chapters: ['c1', 'c2', 'c3'] })
  applyListOrderOfCloud(db, 'p1', { chapters: ofCloud })
  expect(readListOrder(db, 'p1').chapters).toEqual(expected)
})

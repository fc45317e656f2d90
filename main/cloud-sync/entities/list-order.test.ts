/*
 * Checks against a workspace database how the order of chapters is compared with the cloud's and
 * merged with it. Each case stores chapters in the local order and notes what the cloud had when
 * last heard of. It then asks what would be sent, or applies a newer order and reads the list
 * back. The noted order has to come first, since it is the base from which moves on either side
 * are told.
 */
import { aChapter, aPayload, aVolume } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { openBoundWorkspace } from '../testing'
import { applyListOrderOfCloud, noteListOrderOfCloud, readListOrder, readListOrderToSend } from './list-order'

it('sends an order only when it is news of a record that is here', async () => {
  const chapters = ['c1', 'c2'].map((id) => aChapter({ id }))
  const { db } = await openBoundWorkspace('personal', aPayload({ chapters }))
  function sentWhileCloudHas(...known: string[]) {
    // Volumes and threads are noted just as they stand, so the chapters alone decide the answer.
    noteListOrderOfCloud(db, 'p1', { ...readListOrder(db, 'p1'), chapters: known })
    return readListOrderToSend(db, 'p1')?.chapters
  }
  // The unknown id is dropped before comparing, which leaves c1, c2 on both sides.
  expect(sentWhileCloudHas('c1', 'elsewhere', 'c2')).toBeUndefined()
  expect(sentWhileCloudHas('c2', 'c1')).toEqual(['c1', 'c2'])
  expect(sentWhileCloudHas('c1')).toEqual(['c1', 'c2'])
})

it.each([
  ['by their numbers', ['第12章：丙', '第13章：丁'], ['c1', 'team', 'own', 'c2']],
  ['by their numbers, whoever published first', ['第13章：丙', '第12章：丁'], ['c1', 'own', 'team', 'c2']],
  ['the team’s first without numbers', ['丙', '丁'], ['c1', 'team', 'own', 'c2']],
])('chapters that two have added in one place stand %s', async (_, [team, own], expected) => {
  // The pulled chapter lies last and is not in the noted order, so its place comes from the
  // cloud's list.
  const chapters = ['c1', 'own', 'c2', 'team'].map((id) => aChapter({ id, title: { team, own }[id] ?? '' }))
  const { db } = await openBoundWorkspace('team', aPayload({ chapters }))
  noteListOrderOfCloud(db, 'p1', { chapters: ['c1', 'c2'] })
  applyListOrderOfCloud(db, 'p1', { chapters: ['c1', 'team', 'c2'] })
  expect(readListOrder(db, 'p1').chapters).toEqual(expected)
})

it.each([
  ['while others only add', ['c1', 'c2', 'c3', 'new'], ['c3', 'c1', 'c2', 'new']],
  ['beside one that others have moved', ['c2', 'c1', 'c3', 'new'], ['c3', 'c2', 'c1', 'new']],
  ['unless others have moved the same', ['c1', 'c3', 'c2', 'new'], ['c1', 'c3', 'c2', 'new'], ['c3']],
])('a chapter that was moved here stays there, %s', async (_, ofCloud, expected, movedBack: string[] = []) => {
  const chapters = ['c3', 'c1', 'c2', 'new'].map((id) => aChapter({ id }))
  const { db } = await openBoundWorkspace('team', aPayload({ chapters }))
  noteListOrderOfCloud(db, 'p1', { chapters: ['c1', 'c2', 'c3'] })
  // Only the third case answers a row: c3 was moved on both sides, and the cloud's place wins.
  expect(applyListOrderOfCloud(db, 'p1', { chapters: ofCloud }).map(({ id }) => id)).toEqual(movedBack)
  expect(readListOrder(db, 'p1').chapters).toEqual(expected)
})

it('who moves chapters to a later volume undoes nothing that others arrange in those that they leave', async () => {
  // Each volume is merged by itself: v1 goes from c3, c4 to c4, c3, while c1, c2 stay. As one
  // list, c1 and c2 would seem to have been moved here.
  const chapters = ['c3', 'c4', 'c1', 'c2'].map((id, place) => aChapter({ id, volumeId: place < 2 ? 'v1' : 'own' }))
  const outlineVolumes = ['v1', 'own'].map((id) => aVolume({ id }))
  const { db } = await openBoundWorkspace('team', aPayload({ chapters, outlineVolumes }))
  noteListOrderOfCloud(db, 'p1', { chapters: ['c1', 'c2', 'c3', 'c4'] })
  expect(applyListOrderOfCloud(db, 'p1', { chapters: ['c1', 'c2', 'c4', 'c3'] })).toEqual([])
  expect(readListOrder(db, 'p1').chapters).toEqual(['c4', 'c3', 'c1', 'c2'])
})

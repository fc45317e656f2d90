import { scriptSplitTaskKey } from '@renderer/store/split-runs'
import { resolveSplitTarget, scriptSplitDocumentId } from '@shared/storyboard/split-target'
import { aParallelDocument } from '@shared/testing/builders'
import { conflictCopyTitle } from '@shared/text/title-marks'
import { expect, test } from 'vitest'
import { chosenImagePositions } from './chosen-images'

test('keys and ids that stored documents and the dock rely on', () => {
  expect(scriptSplitDocumentId('chapter-1', 'fine-storyboard-v1')).toBe('parallel-chapter-1-1mvy82i')
  expect(scriptSplitTaskKey('p1', 'c7', 'director-storyboard-short-drama', '45', ' m/1 ')).toBe(
    'short-drama-script-split:p1:c7:director-storyboard-short-drama:45s:model:m%2F1',
  )
  expect(scriptSplitTaskKey('p1', 'c7', 'fine-storyboard-v1', '45', 'm')).toBe(
    'short-drama-script-split:p1:c7:fine-storyboard-v1',
  )
})

test('a storyboard that another automatic skill has made is made anew, not joined by a second one', () => {
  const made = (id: string, skillId: string) =>
    aParallelDocument({ id, skillId, storyboardDuration: '30', modelKey: 'm' })
  const skill = { id: 'director-storyboard-short-drama', name: '分镜', version: '', scope: 'cloud' } as const
  const place = { chapterId: 'c1', skill, modelKey: 'm', duration: '30' } as const
  const older = made('older', 'storyboard-shots')
  expect(resolveSplitTarget([older], place).replaced).toBe(older)
  expect(resolveSplitTarget([older], { ...place, duration: '45' }).replaced).toBeUndefined()
  expect(resolveSplitTarget([older, made('own', skill.id)], place).documentId).toBe('own')
  // What an author has written on in a copy stands nowhere else.
  const copy = {
    ...made('copy', skill.id),
    title: conflictCopyTitle('自动分镜'),
    updatedAt: '2999-01-01T00:00:00.000Z',
  }
  expect(resolveSplitTarget([copy, made('own', skill.id)], place).documentId).toBe('own')
})

test('a chosen picture stays chosen when its list changes, and is dropped with it', () => {
  const chosen = { 'character:1': ['b.png', 'gone.png'], 'scene:2': ['gone.png'] }
  const imagesOf = (key: string) => (key === 'character:1' ? ['new.png', 'b.png'] : [])
  expect(chosenImagePositions(chosen, imagesOf)).toEqual({
    assetKeys: ['character:1'],
    imageIndexes: { 'character:1': [1] },
  })
})

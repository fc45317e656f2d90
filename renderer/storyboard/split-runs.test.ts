import { scriptSplitDocumentId } from '@shared/storyboard/split-target'
import { expect, test } from 'vitest'
import { chosenImagePositions } from './chosen-images'
import { scriptSplitTaskKey } from './split-runs'

test('keys and ids that stored documents and the dock rely on', () => {
  expect(scriptSplitDocumentId('chapter-1', 'fine-storyboard-v1')).toBe('parallel-chapter-1-1mvy82i')
  expect(scriptSplitTaskKey('p1', 'c7', 'director-storyboard-short-drama', '45', ' m/1 ')).toBe(
    'short-drama-script-split:p1:c7:director-storyboard-short-drama:45s:model:m%2F1',
  )
  expect(scriptSplitTaskKey('p1', 'c7', 'fine-storyboard-v1', '45', 'm')).toBe(
    'short-drama-script-split:p1:c7:fine-storyboard-v1',
  )
})

test('a chosen picture stays chosen when its list changes, and is dropped with it', () => {
  const chosen = { 'character:1': ['b.png', 'gone.png'], 'scene:2': ['gone.png'] }
  const imagesOf = (key: string) => (key === 'character:1' ? ['new.png', 'b.png'] : [])
  expect(chosenImagePositions(chosen, imagesOf)).toEqual({
    assetKeys: ['character:1'],
    imageIndexes: { 'character:1': [1] },
  })
})

import { aChapter, aVolume, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { datedWorldview } from './dated-worldview'

test.each([
  ['民国二十三年，上海。她在码头等一封信。', [], ['民国二十三年，上海。']],
  ['都市白领捡到一只乾隆年间的碗。', [], []],
  ['她在码头等一封信。', [], []],
  ['民国二十三年，上海。', ['故事发生在2020年。'], ['故事发生在2020年。']],
])('%s', (summary, entries, told) => {
  const worldviewEntries = entries.map((content) => ({ title: '', content }))
  const book = aWorkspace({ outlineVolumes: [aVolume({ summary })], worldviewEntries })
  expect(datedWorldview(book).map(({ content }) => content)).toEqual(told)
})

test('the first lines of the story tell its time, and not those of a prologue', () => {
  const prologue = aChapter({ title: '楔子', content: '<p>乾隆三十年，雪夜。</p>' })
  const first = aChapter({ id: 'c2', content: '<p>民国二十三年，冬。</p><p>船靠了岸。</p>' })
  const told = [[prologue], [prologue, first]].map((chapters) => datedWorldview(aWorkspace({ chapters })))
  expect(told).toMatchObject([[], [{ content: '民国二十三年，冬。' }]])
})

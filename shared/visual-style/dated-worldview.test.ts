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

test.each([
  ['类型承诺：古装复仇\n对白方式：不用现代词', ['类型承诺：古装复仇']],
  ['全书概括：教头被上司陷害。北宋末年，他雪夜上山。\n类型承诺：古装复仇', ['北宋末年，他雪夜上山。']],
  ['全书概括：她修一座传自乾隆年间的钟。\n类型承诺：都市悬疑', ['类型承诺：都市悬疑']],
  ['全书概括：她修好了乾隆年间的钟。\n类型承诺：悬疑', []],
  ['全书概括：她在乾隆年间的江南修钟。', ['全书概括：她在乾隆年间的江南修钟。']],
])('the board of an adaptation tells the time of its book: %s', (globalInstruction, told) => {
  const entries = datedWorldview(aWorkspace({ fusionWorkspace: { globalInstruction } }))
  expect(entries.map(({ content }) => content)).toEqual(told)
})

test('the first lines of the story tell its time, and not those of a prologue', () => {
  const prologue = aChapter({ title: '楔子', content: '<p>乾隆三十年，雪夜。</p>' })
  const first = aChapter({ id: 'c2', content: '<p>民国二十三年，冬。</p><p>船靠了岸。</p>' })
  const told = [[prologue], [prologue, first]].map((chapters) => datedWorldview(aWorkspace({ chapters })))
  expect(told).toMatchObject([[], [{ content: '民国二十三年，冬。' }]])
})

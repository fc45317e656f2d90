import { normalizePropItems } from '@shared/props/normalize'
import { aChapter, aCharacter, aWorkspace } from '@shared/testing/builders'
import { normalizeQuery } from '@shared/text/search'
import { unitWordsOf } from '@shared/text/unit-words'
import { expect, test } from 'vitest'
import { createProjectSearch, splitAtHits } from './project-search'

test('a hit is shown where it stands, also behind letters whose small form is longer', () => {
  const workspace = aWorkspace({
    chapters: [aChapter()],
    characters: [aCharacter({ name: 'Pearl', description: '采珠人。\n\n　　住在渡口。' })],
    propItems: normalizePropItems([{ id: 'b', name: '玉佩', aliases: ['青鸾佩'] }]),
  })
  const chapterText = () => `${'İ'.repeat(300)}一颗 PEARL 滚了出来`
  const search = createProjectSearch({ workspace, words: unitWordsOf('novel'), chapterText })
  const groups = search('pearl')
  expect(groups.map(({ panel, items }) => [panel, splitAtHits(items[0]!.summary, 'pearl')])).toEqual([
    ['characters', ['采珠人。 住在渡口。']],
    ['chapters', [`…${'İ'.repeat(17)}一颗 `, 'PEARL', ' 滚了出来']],
  ])
  expect(search('青鸾')).toMatchObject([{ panel: 'props', items: [{ id: 'b', title: '玉佩' }] }])
  // Pasted from two paragraphs.
  expect(search(normalizeQuery('采珠人。 　　住在'))).toMatchObject([{ panel: 'characters' }])
})

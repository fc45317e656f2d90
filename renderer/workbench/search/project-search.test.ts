import { unitWordsOf } from '@shared/projects/unit-words'
import { aChapter, aCharacter, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { createProjectSearch, splitAtHits } from './project-search'

test('a hit is shown where it stands, also behind letters whose small form is longer', () => {
  const workspace = aWorkspace({
    chapters: [aChapter()],
    characters: [aCharacter({ name: 'Pearl', description: '采珠人' })],
  })
  const chapterText = () => `${'İ'.repeat(300)}一颗 PEARL 滚了出来`
  const groups = createProjectSearch({ workspace, words: unitWordsOf('novel'), chapterText })('pearl')
  expect(groups.map(({ panel, items }) => [panel, splitAtHits(items[0]!.summary, 'pearl')])).toEqual([
    ['characters', ['采珠人']],
    ['chapters', [`…${'İ'.repeat(17)}一颗 `, 'PEARL', ' 滚了出来']],
  ])
})

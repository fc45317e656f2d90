// What stands in a book beside its story: notices to the readers, and stories of their own.
import { type Book, bookOf } from '@shared/chapters/book'
import type { ChapterRecord } from '@shared/chapters/types'
import { createAsideTests } from '@shared/text/unit-names'
import { cachedFor } from '@shared/values'
import { createPeopleReader } from './people-in'
import type { EpisodeAssets } from './types'

const readerOf = cachedFor(createPeopleReader)

/** Whoever has a chapter's text knows a notice also by that, or by its author: he was offered a plot, and it tells none. */
export function asidesOf({ characters, ...book }: Book & Pick<EpisodeAssets, 'characters'>) {
  const { itemOf, nearestItemOf } = bookOf(book)
  const tellsStory = (text: string) => characters.length === 0 || readerOf(characters)(text).length > 0
  const tests = createAsideTests(book.chapters.map(({ title }) => title))
  const tellsNoPlot = (chapter: ChapterRecord) => !itemOf(chapter) && nearestItemOf(chapter) !== undefined
  return {
    ...{ ...tests, tellsStory },
    isNotice: (chapter: ChapterRecord, text = '') =>
      tests.isNotice(chapter.title, text, () => !tellsNoPlot(chapter) && tellsStory(text)),
  }
}

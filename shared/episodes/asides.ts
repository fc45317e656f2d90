// What stands in a book beside its story: notices to the readers, and stories of their own.
import { type Book, bookOf } from '@shared/chapters/book'
import type { ChapterRecord } from '@shared/chapters/types'
import { createAsideTests } from '@shared/text/unit-names'
import { cachedFor } from '@shared/values'
import { createPeopleReader } from './people-in'
import type { EpisodeAssets } from './types'

const readerOf = cachedFor(createPeopleReader)

/** Whoever has a chapter's text knows a notice also by that. One that tells no plot may speak of the story's people. */
export function asidesOf({ characters, ...book }: Book & Pick<EpisodeAssets, 'characters'>) {
  const { itemOf } = bookOf(book)
  const tellsStory = (text: string) => characters.length === 0 || readerOf(characters)(text).length > 0
  const tests = createAsideTests(book.chapters.map(({ title }) => title))
  const isOnStory = (chapter: ChapterRecord, text: string) => !itemOf(chapter) && /读者|书友/.test(text)
  return {
    ...{ ...tests, tellsStory },
    isNotice: (chapter: ChapterRecord, text = '') =>
      tests.isNotice(chapter.title, text, () => !isOnStory(chapter, text) && tellsStory(text)),
  }
}

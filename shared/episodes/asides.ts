// What stands in a book beside its story: notices to the readers, and stories of their own.
import type { ChapterRecord } from '@shared/chapters/types'
import { createAsideTests } from '@shared/text/unit-names'
import { cachedFor } from '@shared/values'
import { createPeopleReader } from './people-in'
import type { EpisodeAssets } from './types'

const readerOf = cachedFor(createPeopleReader)

/** Whoever has a chapter's text knows a notice also by that. */
export function asidesOf({ characters, chapters }: Pick<EpisodeAssets, 'characters'> & { chapters: ChapterRecord[] }) {
  const { isNotice, isSideStory } = createAsideTests(chapters.map(({ title }) => title))
  return {
    isSideStory,
    isNotice: ({ title }: ChapterRecord, text = '') => isNotice(title, text),
    tellsStory: (text: string) => characters.length === 0 || readerOf(characters)(text).length > 0,
  }
}

// What stands in a book beside its story: notices to the readers, and stories of their own.
import type { ChapterRecord } from '@shared/chapters/types'
import { createAsideTests } from '@shared/text/unit-names'

/** Whoever has a chapter's text knows a notice also by that. */
export function asidesOf({ chapters }: { chapters: readonly ChapterRecord[] }) {
  const { isNotice, isSideStory } = createAsideTests(chapters.map(({ title }) => title))
  return { isSideStory, isNotice: ({ title }: ChapterRecord, text = '') => isNotice(title, text) }
}

import { bookOf } from '@shared/chapters/book'
import { toldSummary } from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { renamedIn } from './name-index'

/** What happens in a chapter whose text is at hand, as requests are told it. */
export const toldPlot = (book: ProjectWorkspace, chapter: ChapterRecord, text: string): string =>
  toldSummary(bookOf(book).toldPlotOf(chapter, text, renamedIn(book)))

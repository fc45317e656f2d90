// A book that has been written for years against one that has never been revised.
import { join } from 'node:path'
import { createLargeWorkspace, sampleChapterBody } from '@shared/testing/large-workspace'
import type { WorkspacePayload } from '@shared/workspace/types'
import { withStudio } from '../harness/studio'
import { writeLibrary } from './library'
import { memoryOfStudio, showWorks } from './start'
import type { Figure } from './table'
import { sideBySide } from './timing'

const ROUNDS = 5
const CHAPTERS = 3000
const VERSIONS = 15

/** With a de-AI text for each chapter, too. */
function withVersions(library: WorkspacePayload, count: number): WorkspacePayload {
  const book = library.workspaces['book-0']!
  const textOf = (seed: number) => sampleChapterBody(3000, seed)
  const versionsOf = ({ id: chapterId, title, summary }: (typeof book.chapters)[number], place: number) =>
    Array.from({ length: count }, (_, index) => ({
      ...{ id: `version-${place}-${index}`, chapterId, title, summary, status: 'draft', wordTarget: '' },
      content: textOf(place + index),
      createdAt: new Date(Date.UTC(2024, 0, 1) + (place * count + index) * 3_600_000).toISOString(),
    }))
  const chapters =
    count > 0 ? book.chapters.map((chapter, place) => ({ ...chapter, humanizedContent: textOf(place) })) : book.chapters
  const chapterVersions = book.chapters.flatMap(versionsOf).reverse()
  return { ...library, workspaces: { 'book-0': { ...book, chapters, chapterVersions } } }
}

export function measureHistory(): Promise<Figure[]> {
  const library = createLargeWorkspace({ books: 1, chaptersPerBook: CHAPTERS })
  const prepare = (versions: number) => (userDataDir: string) =>
    writeLibrary(join(userDataDir, 'data'), withVersions(library, versions))
  return withStudio({ prepare: prepare(0) }, (plain) =>
    withStudio({ prepare: prepare(VERSIONS) }, async (revised) => {
      const times = await sideBySide(ROUNDS, { reference: () => showWorks(plain), measured: () => showWorks(revised) })
      const memory = { value: await memoryOfStudio(revised), reference: await memoryOfStudio(plain) }
      const against = 'without versions'
      const name = `${CHAPTERS} chapters, ${VERSIONS} versions of each`
      return [
        { name: `Start to usable page, ${name}`, ...times, against, atMost: 1.1 },
        { name: '  its memory', ...memory, unit: 'MB', against, atMost: 1.1 },
      ]
    }),
  )
}

// The working files as requests are told them, with what their author has changed elsewhere since.
import { asTold } from '@shared/outline/told-documents'
import type { ToldDocument } from '@shared/outline/types'
import { resolveWorkflowDocumentsInForce } from '@shared/outline/workflow-documents'
import { readUnitTitle } from '@shared/text/unit-titles'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { createChangesReader, type Market } from './author-changes'

/** It began with a state that is still to come. */
const HEADING_ALONE = /^#.*$/

/** What holds in a volume. To a chapter, nothing is told of how things stood from it on. */
export function toldDocuments(
  book: ProjectWorkspace,
  project?: Market,
  volumeId?: string,
  chapterId?: string,
): ToldDocument[] {
  const { outlineVolumes, chapters } = book
  const place = chapters.findIndex(({ id }) => id === chapterId)
  const numberOf = (title = '') => readUnitTitle(title)?.number ?? 0
  const current = numberOf(chapters[place]?.title)
  /** One that has been renamed since is known by its number alone. */
  function isToCome(title: string): boolean {
    const at = chapters.findLastIndex((chapter) => chapter.title === title)
    return place >= 0 && (at < 0 ? current > 0 && numberOf(title) >= current : at >= place)
  }
  const changesIn = createChangesReader(book, project, chapterId)
  return resolveWorkflowDocumentsInForce(outlineVolumes, volumeId)
    .map((document) => asTold(document, isToCome))
    .filter(({ content }) => !HEADING_ALONE.test(content))
    .map(({ updatedAt: _, ...document }) => ({ ...document, since: changesIn(document) }))
}

// The working files as requests are told them, with what their author has changed elsewhere since.
import { withNotesOfPlan } from '@shared/outline/expansion-notes'
import { asTold, createToComeTest, isHeadingAlone } from '@shared/outline/told-documents'
import type { ToldDocument, WorkflowDocumentKey } from '@shared/outline/types'
import { resolveWorkflowDocumentsInForce } from '@shared/outline/workflow-documents'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { createChangesReader, type Market } from './author-changes'

/** They tell of plans as well. But two who were strangers when they were written are so no more. */
const AGING_KEYS: readonly WorkflowDocumentKey[] = ['character_relationships', 'pending_hooks']

/**
 * What holds in a volume. To a chapter, nothing is told of how things stood from it on. Of what an expansion has noted of its
 * items, the plan tells more.
 */
export function toldDocuments(
  book: ProjectWorkspace,
  project?: Market,
  volumeId?: string,
  chapterId?: string,
): ToldDocument[] {
  const { outlineVolumes, outlineItems, chapters } = book
  const isToCome = createToComeTest(chapters, chapterId)
  const changesIn = createChangesReader(book, project, chapterId)
  return resolveWorkflowDocumentsInForce(withNotesOfPlan(outlineVolumes, outlineItems, []), volumeId)
    .map((document) => asTold(document, isToCome))
    .filter((document) => !isHeadingAlone(document))
    .map(({ updatedAt, ...document }) => ({
      ...document,
      when: document.when ?? (AGING_KEYS.includes(document.key) ? `${updatedAt.slice(0, 10)}写下这些` : undefined),
      since: changesIn(document),
    }))
}

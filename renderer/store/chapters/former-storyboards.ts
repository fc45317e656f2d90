// A scene that has left its episode may turn up in another one, and its clips are paid for.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { asText, uniqueId } from '@shared/values'
import { createKeptList } from '../kept-list'

const former = createKeptList(
  'plotvane:former-storyboards',
  ({ id, projectId, document }) => ({
    id: asText(id),
    projectId: asText(projectId),
    document: normalizeChapterParallelDocument(document),
  }),
  // Some twenty.
  500_000,
)

/** Before they follow another script, or go with their episodes. */
export function keepFormerStoryboards(projectId: string, documents: readonly ChapterParallelDocument[]): void {
  const made = documents.filter(({ storyboardOptions }) => storyboardOptions)
  // The report can be longer than the storyboard.
  const light = made.map((document) => ({ ...document, storyboardSoftCheck: undefined }))
  if (made.length > 0) former.keep(...light.map((document) => ({ id: uniqueId('former'), projectId, document })))
}

const formerOf = (projectId: string) => former.list().filter((held) => held.projectId === projectId)
/** The latest comes first. */
export const formerStoryboards = (projectId: string) => formerOf(projectId).map(({ document }) => document)
export const forgetFormerStoryboards = (projectId: string) => former.forget(...formerOf(projectId).map(({ id }) => id))

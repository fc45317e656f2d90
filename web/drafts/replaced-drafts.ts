// Two tabs can type into one chapter while neither can save, and the browser keeps one draft of it. A text that another
// tab's took the place of waits here until the backend has it, or has it as a version.
import { asRecord, asText, errorMessage, parseJson } from '@shared/values'
import type { DraftIdentity } from '../core/identity'
import { type ChapterDraftRecord, type DraftScope, readDraftText } from './records'

const KEY_PREFIX = 'plotvane:replaced-draft:'

const keyOf = ({ tenantKey, projectId, chapterId, userId }: DraftScope, draftHash: string) =>
  KEY_PREFIX + JSON.stringify([tenantKey, projectId, chapterId, userId, draftHash])

export function keepReplacedDraft(draft: ChapterDraftRecord): void {
  try {
    localStorage.setItem(keyOf(draft, draft.draftHash), JSON.stringify(draft))
  } catch (error) {
    console.error('[web] the text of another tab cannot be put aside:', errorMessage(error))
  }
}

export const forgetReplacedDraft = (scope: DraftScope, draftHash: string): void =>
  localStorage.removeItem(keyOf(scope, draftHash))

/** Without `userId` those of every user. */
export const replacedDraftsOf = (
  { tenantKey, userId }: Partial<DraftIdentity>,
  projectId: string,
): ChapterDraftRecord[] =>
  Object.keys(localStorage)
    .filter((key) => key.startsWith(KEY_PREFIX))
    .map((key) => asRecord(parseJson(localStorage.getItem(key))))
    .map((draft) => ({
      ...readDraftText(draft),
      draftHash: asText(draft.draftHash),
      updatedAt: asText(draft.updatedAt),
    }))
    .filter((draft) => draft.tenantKey === tenantKey && draft.projectId === projectId)
    .filter((draft) => userId === undefined || draft.userId === userId)

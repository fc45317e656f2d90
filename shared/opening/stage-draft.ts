import { asRecord, isRecord, scalarText, scalarTextList, textFields, type UnknownRecord } from '@shared/values'

export const DEFAULT_CONFIRMATION_QUESTION = '这个阶段是否可以确认？'

/** What the AI proposes for one stage of a collaborative opening. */
export interface OpeningStageDraft {
  stageId: string
  title: string
  draftMarkdown: string
  /** What the stage settles, for later stages and for the project that is made of them. */
  structuredPatch?: UnknownRecord | unknown[]
  confirmationQuestion: string
  revisionFocus: string[]
  nextRequiredActions: string[]
}

/** Absent texts stay empty. */
export function readOpeningStageDraft(value: unknown): OpeningStageDraft {
  const { structuredPatch: patch, ...draft } = asRecord(value)
  return {
    ...textFields(draft, 'stageId', 'title', 'draftMarkdown'),
    structuredPatch: isRecord(patch) || Array.isArray(patch) ? patch : undefined,
    confirmationQuestion: scalarText(draft.confirmationQuestion),
    revisionFocus: scalarTextList(draft.revisionFocus),
    nextRequiredActions: scalarTextList(draft.nextRequiredActions),
  }
}

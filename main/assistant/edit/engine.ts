import type { ProjectKind } from '@shared/projects/types'
import { computeNovelEdit, getNovelEditText } from './novel'
import type { ChapterEditRequest, EditedBody } from './request'
import { computeShortDramaContentEdit, getScreenplayEditText } from './screenplay'

/** The text as a model reads it, and in which its edits are looked up. */
export function getChapterPlainText(body: string, kind: ProjectKind): string {
  return kind === 'short-drama' ? getScreenplayEditText(body) : getNovelEditText(body)
}

export function computeChapterEdit(body: string, edit: ChapterEditRequest, kind: ProjectKind): EditedBody {
  return kind === 'short-drama' ? computeShortDramaContentEdit(body, edit) : computeNovelEdit(body, edit)
}

import type { ProjectKind } from '@shared/projects/types'
import type { TextRange } from '@shared/text/flexible-range'
import { computeNovelEdit, getNovelEditText } from './novel'
import type { ChapterEditRequest, EditedBody } from './request'
import { computeShortDramaContentEdit, getScreenplayEditText } from './screenplay'

/** The text as a model reads it, and in which its edits are looked up. */
export function getChapterPlainText(body: string, kind: ProjectKind): string {
  return kind === 'short-drama' ? getScreenplayEditText(body) : getNovelEditText(body)
}

/** Of words that recur, those at `selected` are meant, a range of the plain text. Without one nothing is changed. */
export function computeChapterEdit(
  body: string,
  edit: ChapterEditRequest,
  kind: ProjectKind,
  selected?: TextRange,
): EditedBody {
  const compute = kind === 'short-drama' ? computeShortDramaContentEdit : computeNovelEdit
  return compute(body, edit, selected)
}

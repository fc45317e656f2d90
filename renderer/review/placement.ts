// Cards against the text in the editor.
import type { ChapterEditor } from '@renderer/chapter-studio/editor/chapter-editor'
import { isNonActionableReviewFormatFinding } from '@shared/review/layout-findings'
import type { ChapterReviewSession } from '@shared/review/types'

export const PLACE_CHANGED = '正文位置已变化，请重新审阅'

/**
 * Drops cards about mere layout, makes stale those that cannot be found, and orders the rest as they stand in the
 * text. The order alone is no change worth a save.
 */
export function normalizeFindingsForEditor(
  editor: Pick<ChapterEditor, 'setReviewFindings'>,
  session: ChapterReviewSession,
): { session: ChapterReviewSession; changed: boolean } {
  const kept = session.findings.filter((card) => !isNonActionableReviewFormatFinding(card))
  const resolutions = new Map(editor.setReviewFindings(kept).map((resolution) => [resolution.id, resolution]))
  const placeOf = ({ id }: { id: string }) => resolutions.get(id)?.range?.from ?? Number.MAX_SAFE_INTEGER
  const checked = kept.map((card) => {
    const resolution = resolutions.get(card.id)
    if (card.status !== 'pending' || !resolution || resolution.status === 'resolved') return card
    return { ...card, status: 'stale' as const, staleReason: resolution.reason ?? PLACE_CHANGED }
  })
  const hasDropped = kept.length < session.findings.length
  const findings = checked.toSorted((a, b) => placeOf(a) - placeOf(b))
  const qualityStatus = hasDropped && kept.length === 0 ? 'pass' : session.qualityStatus
  return {
    session: { ...session, findings, qualityStatus },
    changed: hasDropped || checked.some((card, index) => card !== kept[index]),
  }
}

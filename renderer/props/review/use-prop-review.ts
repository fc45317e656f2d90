/*
 * Supplies the prop side of an extraction review to the shared `useReview`: where the draft is
 * kept, how its rows are generated, restored and matched with existing props, and how they are
 * written. Rows stay in the draft until `write` turns them into creations and updates in the
 * store.
 */
import { useReview } from '@renderer/extraction/review/use-review'
import type { AssetExtractionHandle } from '@renderer/extraction/types'
import { useAppStore } from '@renderer/store'
import { withLaterDeletedUnselected } from '@shared/extraction/deletions'
import type { PropExtractionReview } from '@shared/extraction/review/draft'
import { onlyKnownCards, REVIEW_ROWS } from '@shared/extraction/review/known-cards'
import { NEW_PROP_TARGET, preparePropCandidates, REVIEW_PROP_TARGET } from '@shared/extraction/review/prop-candidates'
import { planPropReviewWrites } from '@shared/extraction/review/prop-writes'
import { isChosen, withPresentTargets } from '@shared/extraction/review/rows'

export type PropReview = ReturnType<typeof usePropReview>

export function usePropReview(job: AssetExtractionHandle) {
  const store = useAppStore()

  function applyExtractedProps({ candidates, projectId, startedAt }: PropExtractionReview): string {
    // Planning comes before writing, so the candidates are compared with the workspace as it was
    // before this loop changed it.
    const writes = planPropReviewWrites(candidates, store.getProjectWorkspace(projectId), startedAt)
    for (const { targetId, fields } of writes) {
      if (targetId) store.updatePropItemInProject(projectId, targetId, fields)
      else store.createPropItem(fields, projectId)
    }
    // Counts the chosen candidates and not the planned writes, so the two numbers may differ. With
    // none chosen the message is empty.
    const count = candidates.filter(isChosen).length
    return count ? `已处理 ${count} 个道具候选` : ''
  }

  return useReview<PropExtractionReview>(job, {
    assetType: 'props',
    stored: () => store.fulltextPropExtractionReview,
    save: store.updateFulltextPropExtractionReview,
    clear: store.clearFulltextPropExtractionReview,
    // Row fields win over fields of the same name in `frame`. A `rawPropCount` of 0 also falls
    // back to the payload: 0 with five props in it gives 5.
    generate: (view, frame) => ({
      ...frame,
      ...REVIEW_ROWS.props(view, store.getProjectWorkspace(view.projectId)),
      rawPropCount: view.rawPropCount || view.payload.props.length,
    }),
    restore: (draft) => ({
      ...draft,
      candidates: draft.candidates.map((row) =>
        row.mergeTargetId === REVIEW_PROP_TARGET ? { ...row, mergeTargetId: NEW_PROP_TARGET } : row,
      ),
    }),
    retarget(draft) {
      const { projectId, startedAt } = draft
      // The deletion step below takes these matched rows and not the draft's own, so it has the
      // last word on them.
      const rows = withPresentTargets(draft.candidates, store.propItems, (rows) =>
        preparePropCandidates(rows, store.propItems),
      )
      const workspace = store.getProjectWorkspace(projectId)
      return { ...draft, candidates: withLaterDeletedUnselected('props', rows, workspace, startedAt) }
    },
    known: (draft) => onlyKnownCards('props', draft, store.getProjectWorkspace(draft.projectId)),
    write: applyExtractedProps,
  })
}

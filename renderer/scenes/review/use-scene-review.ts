import { useReview } from '@renderer/extraction/review/use-review'
import type { AssetExtractionHandle } from '@renderer/extraction/types'
import { useAppStore } from '@renderer/store'
import { withLaterDeletedUnselected } from '@shared/extraction/deletions'
import type { SceneExtractionReview } from '@shared/extraction/review/draft'
import { onlyKnownCards, REVIEW_ROWS } from '@shared/extraction/review/known-cards'
import { withPresentTargets } from '@shared/extraction/review/rows'
import { mergeExtractedScenes } from '@shared/extraction/review/scene-candidates'
import { familyKeyOfName, renamedFamilyCandidate } from '@shared/extraction/review/scene-families'
import { writeReviewedScenes } from '@shared/extraction/review/scene-writes'

export type SceneReview = ReturnType<typeof useSceneReview>

export function useSceneReview(job: AssetExtractionHandle) {
  const store = useAppStore()

  function applyExtractedScenes(draft: SceneExtractionReview): string {
    const { projectId } = draft
    const { familyCount, sceneCount } = writeReviewedScenes(draft, {
      read: () => store.getProjectWorkspace(projectId),
      createFamily: (fields) => store.createSceneFamily(fields, projectId),
      updateFamily: (id, fields) => store.updateSceneFamilyInProject(projectId, id, fields),
      createScene: (fields) => store.createSceneLocation(fields, projectId),
      updateScene: (id, fields) => store.updateSceneLocationInProject(projectId, id, fields),
    })
    return familyCount || sceneCount ? `已处理 ${familyCount} 个族组、${sceneCount} 个场景候选` : ''
  }

  const review = useReview<SceneExtractionReview>(job, {
    assetType: 'scenes',
    stored: () => store.fulltextSceneExtractionReview,
    save: store.updateFulltextSceneExtractionReview,
    clear: store.clearFulltextSceneExtractionReview,
    generate: (view, frame) => ({
      ...frame,
      ...REVIEW_ROWS.scenes(view, store.getProjectWorkspace(view.projectId)),
      autoDescriptionMode: view.autoDescriptionMode ?? false,
      rawSceneCount: view.payload.scenes.length,
    }),
    retarget(draft) {
      const { projectId, startedAt } = draft
      const rows = withPresentTargets(draft.candidates, store.sceneLocations, (rows) =>
        mergeExtractedScenes(rows, store),
      )
      const workspace = store.getProjectWorkspace(projectId)
      return { ...draft, candidates: withLaterDeletedUnselected('scenes', rows, workspace, startedAt) }
    },
    known: (draft) => onlyKnownCards('scenes', draft, store.getProjectWorkspace(draft.projectId)),
    write: applyExtractedScenes,
  })

  return {
    ...review,
    /** Its scenes go by the new name too. */
    renameFamily(key: string, name: string): void {
      review.editRows('familyCandidates', key, renamedFamilyCandidate(name, store.sceneFamilies))
      for (const scene of review.draft.value?.candidates ?? [])
        if (scene.familyKey === key) review.editRows('candidates', scene.key, { familyName: name })
    },
    moveScene(key: string, familyName: string): void {
      const familyKey = familyKeyOfName(familyName, review.draft.value?.familyCandidates ?? [])
      review.editRows('candidates', key, { familyName, familyKey })
    },
  }
}

/*
 * Fits the general review of extracted assets to characters. `useReview` runs the review and calls
 * the functions given here to build a draft, keep it in the store, match it with the present cards
 * and write it. A draft carries its own project id, and writing goes to that project even if
 * another one is open by then.
 */
import { useReview } from '@renderer/extraction/review/use-review'
import type { AssetExtractionHandle } from '@renderer/extraction/types'
import { useAppStore } from '@renderer/store'
import { withQuotedTexts } from '@renderer/store/quoted-chapters'
import { withLaterDeletedUnselected } from '@shared/extraction/deletions'
import { mergeExtractedCharacters, restoreCharacterCandidate } from '@shared/extraction/review/character-candidates'
import { writeReviewedCharacters } from '@shared/extraction/review/character-writes'
import type { CharacterExtractionReview } from '@shared/extraction/review/draft'
import { onlyKnownCards, REVIEW_ROWS } from '@shared/extraction/review/known-cards'
import { withPresentTargets } from '@shared/extraction/review/rows'

export type CharacterReview = ReturnType<typeof useCharacterReview>

export function useCharacterReview(job: AssetExtractionHandle) {
  const store = useAppStore()

  // Writes the reviewed draft and returns the sentence that reports it.
  async function applyExtractedCharacters(draft: CharacterExtractionReview): Promise<string> {
    const { projectId } = draft
    const quotes = draft.appearances.flatMap(({ evidence }) => evidence)
    const chapters = await withQuotedTexts(store, projectId, store.getProjectWorkspace(projectId).chapters, quotes)
    // The workspace is read again after the wait for the chapters, so changes made during the wait
    // are not lost.
    const written = writeReviewedCharacters(draft, { ...store.getProjectWorkspace(projectId), chapters })
    const { characters, candidateCount, appearanceCount, ownerless } = written
    store.updateProjectWorkspace(projectId, (held) => ({ ...held, characters }))
    // A count of 0 is falsy and drops out below: 3 candidates, 0 looks and 1 ownerless look give
    // two parts.
    const parts = [
      candidateCount && `已处理 ${candidateCount} 个角色候选`,
      appearanceCount && `写入 ${appearanceCount} 个形象`,
      ownerless && `${ownerless} 个形象找不到所属角色，未写入`,
    ]
    return parts.filter(Boolean).join('，')
  }

  return useReview<CharacterExtractionReview>(job, {
    assetType: 'characters',
    stored: () => store.fulltextCharacterExtractionReview,
    save: store.updateFulltextCharacterExtractionReview,
    clear: store.clearFulltextCharacterExtractionReview,
    // The raw counts come from the extraction's payload, not from the rows built for the review.
    generate: (view, frame) => ({
      ...frame,
      ...REVIEW_ROWS.characters(view, store.getProjectWorkspace(view.projectId)),
      rawCharacterCount: view.payload.characters.length,
      rawAppearanceCount: view.payload.appearances.length,
    }),
    restore: (draft) => ({ ...draft, candidates: draft.candidates.map(restoreCharacterCandidate) }),
    // Matches under the name that was found, where there is one, so a rename in the review doesn't
    // change which card a row is compared with. The start time lets deletions made after it
    // unselect their rows.
    retarget(draft) {
      const { projectId, startedAt } = draft
      const rows = withPresentTargets(draft.candidates, store.characters, (rows) =>
        mergeExtractedCharacters(
          rows.map((row) => ({ ...row, name: row.foundName ?? row.name })),
          store.characters,
        ),
      )
      const workspace = store.getProjectWorkspace(projectId)
      return { ...draft, candidates: withLaterDeletedUnselected('characters', rows, workspace, startedAt) }
    },
    known: (draft) => onlyKnownCards('characters', draft, store.getProjectWorkspace(draft.projectId)),
    write: applyExtractedCharacters,
  })
}

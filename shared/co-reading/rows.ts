// The findings of a task as reviews know them. The same findings always give the same rows.
import { normalizeAssetCandidateName } from '@shared/assets/candidate-name'
import type { AssetExtractionPayload } from '@shared/extraction/candidates'
import { type CharacterReviewCandidate, mergeExtractedCharacters } from '@shared/extraction/review/character-candidates'
import {
  NEW_PROP_TARGET,
  type PropReviewCandidate,
  preparePropCandidates,
} from '@shared/extraction/review/prop-candidates'
import {
  mergeExtractedScenes,
  NEW_SCENE_TARGET,
  prepareExtractedScenes,
  type SceneExtractionCandidate,
} from '@shared/extraction/review/scene-candidates'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { CoReadingCandidate, CoReadingTarget } from './types'

export interface CoReadingRows {
  characters: CharacterReviewCandidate[]
  scenes: SceneExtractionCandidate[]
  props: PropReviewCandidate[]
}

type Row = CoReadingRows[AssetExtractionType][number]

export const candidateIdOf = (kind: AssetExtractionType, { key }: Row) => `${kind}:${key}`

const aliasesOf = (row: Row) => ('aliases' in row ? row.aliases : [])

/** Every row is a new card until the author chooses one to reuse. */
export function coReadingRows(found: AssetExtractionPayload): CoReadingRows {
  const scenes = prepareExtractedScenes(found.scenes)
  return {
    characters: mergeExtractedCharacters(found.characters, []),
    scenes: mergeExtractedScenes(scenes, { sceneFamilies: [], sceneLocations: [] }).map((row) => ({
      ...row,
      mergeTargetId: NEW_SCENE_TARGET,
    })),
    props: preparePropCandidates(found.props, []).map((row) => ({ ...row, mergeTargetId: NEW_PROP_TARGET })),
  }
}

/** A search for one asset keeps what bears its name. */
function isWanted(row: Row, target?: CoReadingTarget): boolean {
  if (!target) return true
  const wanted = new Set([target.name, ...target.aliases].map(normalizeAssetCandidateName))
  return [row.name, ...aliasesOf(row)].some((name) => wanted.has(normalizeAssetCandidateName(name)))
}

export function coReadingCandidates(
  found: AssetExtractionPayload,
  chapters: readonly { id: string; title: string }[],
  target?: CoReadingTarget,
): CoReadingCandidate[] {
  const idByTitle = new Map(chapters.map(({ id, title }) => [title, id]))
  const shown = (kind: AssetExtractionType, rows: readonly Row[]) =>
    rows
      .filter((row) => isWanted(row, target))
      .map((row) => {
        const [quote] = row.evidence
        const title = [quote?.chapterTitle, row.firstSeenTitle, ...row.chapterTitles].find(
          (one) => one && idByTitle.has(one),
        )
        return {
          id: candidateIdOf(kind, row),
          kind,
          name: row.name,
          description: row.description,
          evidence: quote?.snippet ?? '',
          chapterId: (title && idByTitle.get(title)) ?? chapters[0]?.id ?? '',
          aliases: [...aliasesOf(row)],
        }
      })
  const { characters, scenes, props } = coReadingRows(found)
  return [...shown('characters', characters), ...shown('scenes', scenes), ...shown('props', props)]
}

// Whoever has a book read again mostly meets the cards that he has. Where they gain nothing, there is nothing to review.

import { updatedPropItem } from '@shared/props/editing'
import { updatedSceneFamily, withUpdatedScene } from '@shared/scenes/editing'
import { isSameValue } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { withDeletedUnselected } from '../deletions'
import type { AssetExtractionType } from '../types'
import type { AssetExtractionView } from '../view'
import { mergeExtractedAppearances, mergeExtractedCharacters } from './character-candidates'
import { withRemovedLooksUnselected, writeReviewedCharacters } from './character-writes'
import type {
  AssetExtractionReview,
  CharacterExtractionReview,
  PropExtractionReview,
  SceneExtractionReview,
} from './draft'
import { preparePropCandidates } from './prop-candidates'
import { planPropReviewWrites } from './prop-writes'
import type { ReviewRow } from './rows'
import { mergeExtractedScenes, prepareExtractedScenes } from './scene-candidates'
import { mergeExtractedFamilies } from './scene-families'
import { writeReviewedScenes } from './scene-writes'

interface RowsOf {
  characters: Pick<CharacterExtractionReview, 'candidates' | 'appearances'>
  scenes: Pick<SceneExtractionReview, 'candidates' | 'familyCandidates'>
  props: Pick<PropExtractionReview, 'candidates'>
}
type Reviewed<Type extends AssetExtractionType> = RowsOf[Type] &
  Pick<AssetExtractionReview, 'projectId' | 'runId' | 'startedAt' | 'processedChapters'>

type FoundView = Pick<AssetExtractionView, 'assetType' | 'mode' | 'payload'>

/** The rows of a review, before any edit. */
export const REVIEW_ROWS: {
  [Type in AssetExtractionType]: (view: FoundView, workspace: ProjectWorkspace) => RowsOf[Type]
} = {
  characters(view, workspace) {
    const { characters } = workspace
    const candidates = mergeExtractedCharacters(view.payload.characters, characters)
    const looks = mergeExtractedAppearances(view.payload.appearances)
    return {
      candidates: withDeletedUnselected(view, candidates, workspace),
      appearances: withRemovedLooksUnselected(looks, candidates, characters),
    }
  },
  scenes(view, workspace) {
    const found = mergeExtractedScenes(prepareExtractedScenes(view.payload.scenes), workspace)
    const candidates = withDeletedUnselected(view, found, workspace)
    const families = mergeExtractedFamilies(view.payload.sceneFamilies, candidates, workspace.sceneFamilies)
    return { candidates, familyCandidates: families.filter(({ familyId }) => view.mode !== 'gap-fill' || !familyId) }
  },
  props: (view, workspace) => ({
    candidates: withDeletedUnselected(view, preparePropCandidates(view.payload.props, workspace.propItems), workspace),
  }),
}

const isUntouched = ({ selectedEdited, targetEdited, wasDeleted }: ReviewRow) =>
  !selectedEdited && !targetEdited && !wasDeleted
const selected = <Row extends ReviewRow>(rows: readonly Row[]): Row[] => rows.map((row) => ({ ...row, selected: true }))

function refuseNew(): never {
  throw new Error('new')
}

type Library = Pick<ProjectWorkspace, 'characters' | 'sceneFamilies' | 'sceneLocations' | 'propItems'>

/** The cards with what all rows say of them. Throws where a row makes a new one, or can't be placed. */
const WRITTEN: {
  [Type in AssetExtractionType]: (review: Reviewed<Type>, workspace: ProjectWorkspace) => Partial<Library>
} = {
  characters(review, workspace) {
    const rows = { candidates: selected(review.candidates), appearances: selected(review.appearances) }
    const { characters, ownerless } = writeReviewedCharacters({ ...review, ...rows }, workspace)
    return ownerless > 0 ? refuseNew() : { characters }
  },
  scenes(review, workspace) {
    let { sceneFamilies, sceneLocations } = workspace
    const rows = { candidates: selected(review.candidates), familyCandidates: selected(review.familyCandidates) }
    writeReviewedScenes(rows, {
      read: () => ({ sceneFamilies, sceneLocations }),
      createFamily: refuseNew,
      createScene: refuseNew,
      updateFamily(id, fields) {
        sceneFamilies = sceneFamilies.map((one) => (one.id === id ? updatedSceneFamily(one, fields) : one))
      },
      updateScene(id, fields) {
        sceneLocations = withUpdatedScene(sceneLocations, id, fields, sceneFamilies)
      },
    })
    return { sceneFamilies, sceneLocations }
  },
  props({ candidates, startedAt }, workspace) {
    const writes = planPropReviewWrites(selected(candidates), workspace, startedAt)
    const fieldsOf = new Map(writes.map(({ targetId, fields }) => [targetId || refuseNew(), fields]))
    const propItems = workspace.propItems.map((prop) => {
      const fields = fieldsOf.get(prop.id)
      return fields ? updatedPropItem(prop, fields) : prop
    })
    return { propItems }
  },
}

/**
 * Where a card stands in the text. That grows with every reading, and needs nobody's word. Nor does the key of a scene,
 * which follows from its names.
 */
const SOURCES = new Set(
  'firstSeenTitle chapterTitles titledChapters sourceEvidence evidence appearances sourceRefs sourceChapterIds updatedAt identityKey'.split(
    ' ',
  ),
)
const withoutSources = (card: unknown): unknown =>
  JSON.parse(JSON.stringify(card, (key, value) => (SOURCES.has(key) ? undefined : value)))

const LISTS = { characters: 'characters', scenes: 'sceneLocations', props: 'propItems' } as const

export interface KnownCards {
  /** The cards, with the further places where the text tells of them. */
  library: Partial<Library>
  ids: string[]
  names: string[]
}

/** Nothing where the author has something to decide: a new card, one that gains something, or one that he has deleted. */
export function onlyKnownCards<Type extends AssetExtractionType>(
  type: Type,
  review: Reviewed<Type>,
  workspace: ProjectWorkspace,
): KnownCards | undefined {
  const rows: Pick<AssetExtractionReview, 'candidates' | 'appearances' | 'familyCandidates'> = review
  const { candidates, appearances = [], familyCandidates = [] } = rows
  if (![...candidates, ...appearances, ...familyCandidates].every(isUntouched)) return undefined
  let library: Partial<Library>
  try {
    library = WRITTEN[type](review, workspace)
  } catch {
    return undefined
  }
  const lists = Object.keys(library) as (keyof Library)[]
  const changesOf = (list: keyof Library) => {
    const before = new Map<unknown, unknown>(workspace[list].map((card) => [card.id, card]))
    const cards: readonly { id: string; name: string }[] = library[list] ?? []
    return cards.map((card) => ({ card, held: before.get(card.id) })).filter(({ card, held }) => card !== held)
  }
  const isSame = lists
    .flatMap(changesOf)
    .every(({ card, held }) => held && isSameValue(withoutSources(card), withoutSources(held)))
  const known = changesOf(LISTS[type]).map(({ card }) => card)
  return isSame ? { library, ids: known.map(({ id }) => id), names: known.map(({ name }) => name) } : undefined
}

/** Likewise of what a run has found. */
export function knownAmong(view: AssetExtractionView, workspace: ProjectWorkspace): KnownCards | undefined {
  const { id: runId, projectId, startedAt, processedChapters } = view
  const reviewOf = <Type extends AssetExtractionType>(type: Type): Reviewed<Type> => ({
    ...{ runId, projectId, startedAt, processedChapters },
    ...REVIEW_ROWS[type](view, workspace),
  })
  return onlyKnownCards(view.assetType, reviewOf(view.assetType), workspace)
}

// What the author changes in the plot cards.
import { selectedCardIdsOf } from '@shared/adaptation/card-passes'
import { characterFinder } from '@shared/adaptation/characters'
import type {
  AdaptationPlotCard,
  AdaptationProtagonistRelation,
  AdaptationReuseMode,
  AdaptationRun,
} from '@shared/adaptation/run-types'
import { withStageStates } from '../steps/stage-states'

type Edit = (card: AdaptationPlotCard) => Partial<AdaptationPlotCard>

function changeCard(run: AdaptationRun, cardId: string, edit: Edit): AdaptationRun {
  if (!run.plotCards.some(({ id }) => id === cardId)) return run
  const plotCards = run.plotCards.map((card): AdaptationPlotCard => {
    const { isAsMade: _, ...held } = card
    return card.id === cardId ? { ...held, status: 'stale', ...edit(card) } : card
  })
  return { ...run, plotCards }
}

const editCard = (run: AdaptationRun, cardId: string, edit: Edit): AdaptationRun =>
  changeCard(run, cardId, (card) => ({ ...edit(card), version: card.version + 1 }))

export const withPool = (run: AdaptationRun): AdaptationRun => ({
  ...run,
  selectedCardIds: selectedCardIdsOf(run.plotCards),
})

export function updateCard(run: AdaptationRun, cardId: string, edit: Partial<AdaptationPlotCard>): AdaptationRun {
  const edited = editCard(run, cardId, () => edit)
  return edited === run ? run : withStageStates(edited, { 'plot-cards': 'stale', characters: 'stale' })
}

export const updateStoryBeat = (run: AdaptationRun, cardId: string, position: number, text: string): AdaptationRun =>
  editCard(run, cardId, (card) => {
    const storyBeats = card.storyBeats.with(position, text)
    return { storyBeats, synopsis: storyBeats.filter((beat) => beat.trim()).join('；') }
  })

export const updateCardNote = (run: AdaptationRun, cardId: string, userNote: string): AdaptationRun =>
  editCard(run, cardId, () => ({ userNote }))

/** A side branch is no longer kept as a matter of course. */
export const updateCardRelation = (
  run: AdaptationRun,
  cardId: string,
  protagonistRelation: AdaptationProtagonistRelation,
): AdaptationRun =>
  withPool(
    editCard(run, cardId, ({ reuseMode }) => ({
      protagonistRelation,
      ...(protagonistRelation === 'side-branch' &&
        reuseMode === 'keep' && { reuseMode: 'optional', selectedPlacement: 'none' }),
    })),
  )

/** Cards may name a person instead of giving the id. */
export function toggleCardCharacter(run: AdaptationRun, cardId: string, characterId: string, takesPart: boolean) {
  const find = characterFinder(run.characters)
  return editCard(run, cardId, ({ participatingCharacterIds: people }) => {
    const others = people.filter((reference) => (find(reference)?.id ?? reference) !== characterId)
    if (!takesPart) return { participatingCharacterIds: others }
    return { participatingCharacterIds: others.length < people.length ? people : [...people, characterId] }
  })
}

export const updateCardReuseMode = (run: AdaptationRun, cardId: string, reuseMode: AdaptationReuseMode) =>
  withPool(
    changeCard(run, cardId, () => ({
      reuseMode,
      ...((reuseMode === 'omit' || reuseMode === 'merge') && { selectedPlacement: 'none' }),
    })),
  )

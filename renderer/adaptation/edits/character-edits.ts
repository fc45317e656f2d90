// What is to become of each character. It is carried out when the characters are confirmed.
import type { AdaptationCharacter, AdaptationMergeSuggestion, AdaptationRun } from '@shared/adaptation/run-types'

type Decision = AdaptationCharacter['userDecision']

const editCharacter = (
  run: AdaptationRun,
  characterId: string,
  edit: (character: AdaptationCharacter) => Partial<AdaptationCharacter>,
): AdaptationRun => ({
  ...run,
  characters: run.characters.map((each) => (each.id === characterId ? { ...each, ...edit(each) } : each)),
})

export const updateCharacterDecision = (run: AdaptationRun, characterId: string, userDecision: Decision) =>
  editCharacter(run, characterId, ({ mergeTargetId }) => ({
    userDecision,
    mergeTargetId: userDecision === 'merge' ? mergeTargetId : '',
  }))

export const updateCharacterMergeTarget = (run: AdaptationRun, characterId: string, mergeTargetId: string) =>
  editCharacter(run, characterId, () => ({ userDecision: 'merge', mergeTargetId }))

export const adoptMergeSuggestion = (
  run: AdaptationRun,
  characterId: string,
  { targetCharacterId, mergePlan }: AdaptationMergeSuggestion,
) =>
  editCharacter(run, characterId, ({ userNote }) => ({
    userDecision: 'merge',
    mergeTargetId: targetCharacterId,
    userNote: [userNote, `采用合并建议：${mergePlan}`].filter((text) => text.trim()).join('；'),
  }))

export const isAdopted = (character: AdaptationCharacter, { targetCharacterId }: AdaptationMergeSuggestion) =>
  character.userDecision === 'merge' && character.mergeTargetId === targetCharacterId

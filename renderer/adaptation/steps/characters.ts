import { describeCast, normalizeCharacterAssetsResult } from '@shared/adaptation/character-assets'
import type { AdaptationCharacter, AdaptationRelationship, AdaptationRun } from '@shared/adaptation/run-types'
import { asList, type UnknownRecord } from '@shared/values'
import { mergeCharacters } from './character-merges'
import { isPartialAiResult, partialNotice } from './partial'
import { withStageStates } from './stage-states'

/** A run whose plot cards are confirmed stays complete whatever becomes of its characters. */
function withCharactersStage(run: AdaptationRun, isFailed = false): AdaptationRun {
  const isCompleted = run.activeStage === 'ready'
  const ended: AdaptationRun = {
    ...run,
    status: isCompleted ? 'completed' : 'waiting-user',
    activeStage: isCompleted ? 'ready' : 'characters',
  }
  return withStageStates(ended, { characters: isFailed ? 'failed' : 'waiting-user' }, run.error)
}

export function takeCharacters(run: AdaptationRun, result: UnknownRecord): AdaptationRun {
  const isPartial = isPartialAiResult(result) || asList(result.characters).length === 0
  const error = isPartial ? partialNotice('人物与关系') : ''
  return withCharactersStage({ ...run, ...normalizeCharacterAssetsResult(result, run), error })
}

export const withFailedCharacters = (run: AdaptationRun, reason: string): AdaptationRun =>
  withCharactersStage({ ...run, error: `${reason}；上一版角色与关系已保留，可继续使用或稍后重试。` }, true)

/** Carries the author's decisions out: merges, and who is left out. */
export function withConfirmedCharacters(run: AdaptationRun, given: readonly AdaptationCharacter[]): AdaptationRun {
  const characters = given.map(
    (character): AdaptationCharacter =>
      character.userDecision === 'pending' ? { ...character, userDecision: 'keep' } : character,
  )
  const used = new Set(characters.filter(({ userDecision }) => userDecision !== 'omit').map(({ id }) => id))
  const relationships = run.relationships
    .filter(({ fromCharacterId, toCharacterId }) => used.has(fromCharacterId) && used.has(toCharacterId))
    .map(
      (relationship): AdaptationRelationship => ({
        ...relationship,
        userDecision: relationship.userDecision === 'pending' ? 'keep' : relationship.userDecision,
        status: 'confirmed',
      }),
    )
  const merged = mergeCharacters({ ...run, characters, relationships })
  const confirmed: AdaptationRun = {
    ...merged,
    characters: describeCast(merged.characters, merged.relationships, merged),
    status: 'completed',
    activeStage: 'ready',
  }
  return withStageStates(confirmed, { characters: 'confirmed' })
}

import { namedOptions } from '@renderer/design/options'
import type { AdaptationCharacter, AdaptationMergeSuggestion } from '@shared/adaptation/run-types'
import { useMessage } from 'naive-ui'
import type { AdaptationDriver } from '../driver/types'
import { adoptMergeSuggestion, updateCharacterDecision, updateCharacterMergeTarget } from '../edits/character-edits'

export function useCharacterActions({ run, updateRun }: AdaptationDriver) {
  const message = useMessage()
  return {
    decide: (id: string, decision: AdaptationCharacter['userDecision']) =>
      updateRun((held) => updateCharacterDecision(held, id, decision)),
    mergeInto: (id: string, targetId: string) => updateRun((held) => updateCharacterMergeTarget(held, id, targetId)),
    adopt({ id, name }: AdaptationCharacter, suggestion: AdaptationMergeSuggestion): void {
      updateRun((held) => adoptMergeSuggestion(held, id, suggestion))
      const { targetCharacterId, affectedCardIds } = suggestion
      const target = run.value?.characters.find((each) => each.id === targetCharacterId)?.name ?? targetCharacterId
      message.success(`已采用：${name} 将并入 ${target}。确认角色与关系后，会改动 ${affectedCardIds.length} 张剧情卡。`)
    },
  }
}

/** Who can take over the part of a character. */
export const mergeTargetsOf = ({ id }: AdaptationCharacter, characters: readonly AdaptationCharacter[]) =>
  namedOptions(
    characters.filter((other) => other.id !== id && other.userDecision !== 'omit'),
    ({ identity }) => [identity],
  )

// What does not fit together in an adaptation. Nothing is refused for it.
import { characterFinder } from './characters'
import type { AdaptationRun } from './run-types'

export function validateAdaptationRun({ stages, plotCards, characters, relationships }: AdaptationRun): string[] {
  const find = characterFinder(characters)
  const stageIds = new Set(stages.map(({ id }) => id))
  const toldStageIds = new Set(plotCards.map(({ stageId }) => stageId))
  return [
    ...stages.filter(({ id }) => !toldStageIds.has(id)).map(({ title }) => `阶段“${title}”还没有剧情卡。`),
    ...plotCards
      .filter(({ stageId }) => !stageIds.has(stageId))
      .map(({ title }) => `剧情卡“${title}”所属的阶段已不存在。`),
    ...relationships
      .filter(({ fromCharacterId, toCharacterId }) => !find(fromCharacterId) || !find(toCharacterId))
      .map(({ type }) => `人物关系“${type}”有一端找不到角色。`),
  ]
}

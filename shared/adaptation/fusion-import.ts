// What an adaptation hands to the fusion project that is made from it.
import type { FusionSourceSnapshot } from '../fusion/types'
import { textFingerprint } from '../text/fingerprint'
import { selectedCardIdsOf } from './card-passes'
import { characterFinder } from './characters'
import { isRetainedPlotCard } from './run'
import { adaptationCardFunctionLabel, adaptationProtagonistRelationLabel } from './run-labels'
import type { AdaptationFusionImport, AdaptationPlotCard, AdaptationRun } from './run-types'

const TO_BE_WRITTEN = '待补充'
const TRANSFORM_RULE =
  '【使用要求：只保留这张卡的剧情功能、冲突和情绪效果，人物、场景、事件表达必须进行原创转译，不复制原书桥段或台词。】'

export function buildAdaptationFusionImport(run: AdaptationRun): AdaptationFusionImport {
  const cards = run.plotCards.filter(isRetainedPlotCard)
  const find = characterFinder(run.characters)
  const participants = new Set(cards.flatMap(({ participatingCharacterIds }) => participatingCharacterIds.map(find)))
  return {
    adaptationRunId: run.id,
    targetEpisodeCount: run.targetEpisodeCount,
    selectedCardIds: selectedCardIdsOf(cards),
    groupPlacements: [],
    episodePlacements: [],
    characterIds: [...participants].flatMap((character) =>
      character && ['keep', 'split'].includes(character.userDecision) ? character.id : [],
    ),
    continuityLedger: run.fusionImport?.continuityLedger ?? '',
  }
}

/** The fusion studio reads this text back: numbered lines are beats, and a line without a label is a synopsis. */
function snapshotContent(card: AdaptationPlotCard, participants: string, dependencies: string): string {
  return [
    `【原书范围】第${card.sourceChapterStart}章至第${card.sourceChapterEnd}章`,
    `【剧情功能】${adaptationCardFunctionLabel(card.function)}`,
    `【主角关联】${adaptationProtagonistRelationLabel(card.protagonistRelation)}`,
    `【主角目标】${card.protagonistGoal || TO_BE_WRITTEN}`,
    `【主角行动】${card.protagonistAction || TO_BE_WRITTEN}`,
    `【主角阻力】${card.protagonistObstacle || TO_BE_WRITTEN}`,
    `【主角选择】${card.protagonistChoice || '本段无独立选择'}`,
    `【主角结果】${card.protagonistResult || card.result || TO_BE_WRITTEN}`,
    `【主角状态变化】${card.protagonistStateChange || TO_BE_WRITTEN}`,
    `【下一步钩子】${card.nextHook || TO_BE_WRITTEN}`,
    `【冲突】${card.conflict || TO_BE_WRITTEN}`,
    `【结果】${card.result || TO_BE_WRITTEN}`,
    `【情绪效果】${card.emotionalEffect || TO_BE_WRITTEN}`,
    `【前置依赖】${dependencies || '无'}`,
    ...(card.userNote ? [`【用户备注】${card.userNote}`] : []),
    ...(participants ? [`参与角色：${participants}`] : []),
    ...(card.reuseMode === 'transform' ? [TRANSFORM_RULE] : []),
    card.storyBeats.map((beat, at) => `${at + 1}. ${beat}`).join('\n') || card.synopsis,
  ].join('\n')
}

export const cardMark = ({ label, content }: Pick<FusionSourceSnapshot, 'label' | 'content'>): string =>
  textFingerprint(`${label}\n${content}`)

/** One block for each retained card, for the staging area. */
export function buildAdaptationFusionSnapshots(run: AdaptationRun, sourceFileName = ''): FusionSourceSnapshot[] {
  const find = characterFinder(run.characters)
  return run.plotCards.filter(isRetainedPlotCard).map((card) => {
    const names = card.participatingCharacterIds.map((id) => find(id)?.name ?? id)
    const dependencies = run.plotCards.flatMap(({ id, title }) => (card.dependencies.includes(id) ? title : []))
    const chapterIds = card.sourceRefs.map(({ chapterId }) => chapterId)
    const content = snapshotContent(card, names.join('、'), dependencies.join('、'))
    return {
      id: `adaptation-card-${card.id}`,
      documentId: card.id,
      cardId: card.id,
      referenceWorkId: run.referenceWorkId,
      sourceTitle: run.sourceTitle,
      sourceFileName,
      label: card.title,
      unitLabel: '集',
      granularity: 'ten',
      startUnit: card.targetEpisodeStart,
      endUnit: card.targetEpisodeEnd,
      content,
      takenAs: cardMark({ label: card.title, content }),
      reuseMode: card.reuseMode,
      stageId: card.stageId,
      sourceChapterStart: card.sourceChapterStart,
      sourceChapterEnd: card.sourceChapterEnd,
      sourceRefs: chapterIds,
      sourceEvidenceRefs: chapterIds,
    }
  })
}

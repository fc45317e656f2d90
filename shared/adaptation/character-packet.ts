// The evidence from which a model tells the cast: the retained plot cards, with short excerpts of their chapters.
import { type AdaptationChapter, withLineFeeds } from './chapter-index'
import { characterFinder } from './characters'
import { ADAPTATION_AGGREGATE_CHAR_CAP } from './chunk-results'
import { isRetainedPlotCard } from './run'
import { adaptationProtagonistRelationLabel } from './run-labels'
import type { AdaptationPlotCard, AdaptationRun } from './run-types'

/** The first at which everything fits. Rather none than that the last cards are left out. */
const EXCERPT_LENGTHS = [900, 300, 0]
/** Behind the first chapter of a card, the one whose excerpt stands for the rest. */
const SECOND_EXCERPT_DISTANCE = 2

export function buildCharacterAssetPacket(run: AdaptationRun, sourceText = ''): string {
  const text = withLineFeeds(sourceText)
  const chapters = new Map(run.sourceChapters.map((chapter) => [chapter.number, chapter]))
  const find = characterFinder(run.characters)

  function excerptLine({ sourceChapterStart: start, sourceChapterEnd: end }: AdaptationPlotCard, length: number) {
    const excerptOf = ({ startOffset, endOffset }: AdaptationChapter) =>
      text
        .slice(startOffset, Math.min(endOffset, startOffset + length))
        .replace(/\s+/g, ' ')
        .trim()
    const numbers = new Set([start, Math.min(end, start + SECOND_EXCERPT_DISTANCE)])
    const excerpts = [...numbers].flatMap((number) => chapters.get(number) ?? []).map(excerptOf)
    const found = excerpts.filter(Boolean)
    return found.length > 0 ? [`原文证据片段（仅供身份/关系核对）：${found.join(' …… ')}`] : []
  }

  const packetWith = (excerptLength: number) =>
    [
      '【本地脚本整理的主角剧情卡证据包】',
      '请只从下列剧情卡中提取改编需要的角色与关系，重点判断每个角色对主角起什么作用，不要扩展到卡池以外的群像。',
      ...run.plotCards
        .filter(isRetainedPlotCard)
        .flatMap((card) => [
          '',
          `【${card.id}｜${card.stageId}｜第${card.sourceChapterStart}章至第${card.sourceChapterEnd}章】`,
          `标题：${card.title}`,
          `主角关联：${adaptationProtagonistRelationLabel(card.protagonistRelation)}`,
          `情节：${card.storyBeats.join('；') || card.synopsis}`,
          `参与角色：${card.participatingCharacterIds.map((id) => find(id)?.name ?? id).join('、') || '待识别'}`,
          `证据：${card.sourceRefs.map(({ chapterId, reason }) => `${chapterId}:${reason}`).join('；')}`,
          ...excerptLine(card, excerptLength),
        ]),
    ].join('\n')
  const packets = EXCERPT_LENGTHS.map(packetWith)
  const whole = packets.find(({ length }) => length <= ADAPTATION_AGGREGATE_CHAR_CAP)
  return whole ?? (packets.at(-1) ?? '').slice(0, ADAPTATION_AGGREGATE_CHAR_CAP)
}

// The evidence from which a model tells the cast: the retained plot cards, with short excerpts of their chapters.
import { type AdaptationChapter, withLineFeeds } from './chapter-index'
import { characterFinder } from './characters'
import { ADAPTATION_AGGREGATE_CHAR_CAP } from './chunk-results'
import { isRetainedPlotCard } from './run'
import { adaptationProtagonistRelationLabel } from './run-labels'
import type { AdaptationPlotCard, AdaptationRun } from './run-types'

const EXCERPT_LENGTH = 900
/** Behind the first chapter of a card, the one whose excerpt stands for the rest. */
const SECOND_EXCERPT_DISTANCE = 2

export function buildCharacterAssetPacket(run: AdaptationRun, sourceText = ''): string {
  const text = withLineFeeds(sourceText)
  const chapters = new Map(run.sourceChapters.map((chapter) => [chapter.number, chapter]))
  const find = characterFinder(run.characters)

  function excerptOf({ startOffset, endOffset }: AdaptationChapter): string {
    return text
      .slice(startOffset, Math.min(endOffset, startOffset + EXCERPT_LENGTH))
      .replace(/\s+/g, ' ')
      .trim()
  }

  function excerptLine({ sourceChapterStart: start, sourceChapterEnd: end }: AdaptationPlotCard): string[] {
    const numbers = new Set([start, Math.min(end, start + SECOND_EXCERPT_DISTANCE)])
    const excerpts = [...numbers].flatMap((number) => chapters.get(number) ?? []).map(excerptOf)
    const found = excerpts.filter(Boolean)
    return found.length > 0 ? [`原文证据片段（仅供身份/关系核对）：${found.join(' …… ')}`] : []
  }

  const cards = run.plotCards
    .filter(isRetainedPlotCard)
    .flatMap((card) => [
      '',
      `【${card.id}｜${card.stageId}｜第${card.sourceChapterStart}章至第${card.sourceChapterEnd}章】`,
      `标题：${card.title}`,
      `主角关联：${adaptationProtagonistRelationLabel(card.protagonistRelation)}`,
      `情节：${card.storyBeats.join('；') || card.synopsis}`,
      `参与角色：${card.participatingCharacterIds.map((id) => find(id)?.name ?? id).join('、') || '待识别'}`,
      `证据：${card.sourceRefs.map(({ chapterId, reason }) => `${chapterId}:${reason}`).join('；')}`,
      ...excerptLine(card),
    ])
  return [
    '【本地脚本整理的主角剧情卡证据包】',
    '请只从下列剧情卡中提取改编需要的角色与关系，重点判断每个角色对主角起什么作用，不要扩展到卡池以外的群像。',
    ...cards,
  ]
    .join('\n')
    .slice(0, ADAPTATION_AGGREGATE_CHAR_CAP)
}

// The plot cards of one stage: story units over several chapters, told by what they mean for the protagonist.
import { ADAPTATION_CARD_FUNCTION_LABELS } from '@shared/adaptation/run-labels'
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList, asRecord, finiteNumber, isRecord, recordList, type UnknownRecord } from '@shared/values'
import {
  chunkOf,
  EVIDENCE_TEMPLATE,
  jsonText,
  MARKER_NOTE,
  MARKER_TEXT_ONLY,
  NO_SOURCE,
  readingMarkers,
} from './marker-text'

const TASK = 'adaptation-plot-cards'

const ROLE =
  '你是长篇小说改编的剧情卡编辑。编剧会拿着你的卡片直接排集，不再翻原书：每张卡都要说清这段戏为什么不能删。不写分集大纲、分镜和正文。'

const CAUSE_RULES = lines(
  '进入主线的事件，必须写明它与主角的目标、行动、阻力、选择、结果或状态变化之间的因果。',
  '主角不在场的事件，只能以“外部压力 / 主角关系变化 / 关键信息揭示”的身份进入主线。',
  '说不清与主角有什么因果的内容，标为“可删支线”。',
  '卡片是功能性摘要，不搬运原文段落和台词。原文没有依据的地方写“原文未明确”。',
)

const CARD_RULES = numbered(
  '一张卡覆盖原书中连续的若干章，是一个完整的故事单元：有起因，有较量，有结果。不是一章一条的流水账，跨度不固定，戏到哪里收住就在哪里切。',
  '标题要像故事的名字，例如“当众退婚反被看轻”，不写“第3章剧情”“冲突升级”。',
  'SOURCE_RANGE 写成“第 X 章至第 X 章”，只有一章也这样写。',
  'STORY_BEATS 写 2-5 条，按原书顺序。每条说明发生了什么，以及主角怎样推动了它，或直接受到了什么影响；开头注明出处，写成“原书第 X 章：”或“原书第 X-Y 章：”，排集时按它取原文。',
  '每张主线卡都要写出主角的目标、行动或直接压力、关键选择、结果、状态变化和后续钩子。原文里没有单独的选择时，写“本段无独立选择”，不要编一个。',
  `FUNCTION 只能从这九个里选一个，照抄，不加别的字：${Object.values(ADAPTATION_CARD_FUNCTION_LABELS).join('、')}。`,
  'CONFLICT 写双方各要什么、谁占上风；EMOTIONAL_EFFECT 写观众看完这一段的感受，不写人物的感受。',
  'CHARACTERS 只列在这一段里有行动的人，用原文最常用的姓名，同一个人前后写法一致。',
  '不写依赖关系的编号、状态、版本和排期位置，这些由本地脚本生成。不要出现 episodeOutline、episodes 或任何逐集大纲字段。',
)

const TOLERANCE_NOTE = '本地脚本会宽松解析：有些字段不完整，也要把已经完成的卡片写出来，不要因为格式放弃结果。'

function passSentence(context: AiTaskContext): string {
  if (context.adaptationChunkPass) {
    return `当前是原文分块 ${chunkOf(context)}，只记录本块有证据的候选，不能声称覆盖全书。`
  }
  return context.adaptationSynthesis ? '当前是分块结果聚合，需去重并恢复跨阶段依赖。' : '当前是完整原文扫描。'
}

function focusSentence({ focusStage, focusCard }: AiTaskContext): string {
  const chaptersOf = ({ sourceChapterStart, sourceChapterEnd }: UnknownRecord) =>
    `第${textOf(sourceChapterStart)}章至第${textOf(sourceChapterEnd)}章`
  if (isRecord(focusCard)) {
    return `只重写剧情卡“${textOf(focusCard.title)}”，只返回这一张卡，章节范围仍是${chaptersOf(focusCard)}。`
  }
  if (!isRecord(focusStage)) return '只处理输入中给出的章节范围。'
  const { index, title } = focusStage
  const chapters = chaptersOf(focusStage)
  return `只处理阶段 ${textOf(index)}“${textOf(title)}”（${chapters}），不要延伸到其他阶段。`
}

function gapSentence({ coverageGaps }: AiTaskContext): string {
  const gaps = asList(coverageGaps).map((gap) => JSON.stringify(gap))
  return gaps.length > 0
    ? `这是用户主动要求的缺口补拆，只检查这些章节范围：${gaps.join('、')}。与主角因果很弱的段落，可以作为“可删支线”返回，也可以不返回；不要为了提高覆盖率编造主线。`
    : ''
}

const cardTemplate = (stageId: string) =>
  lines(
    '<CARD>',
    'TITLE: 故事标题',
    `STAGE_ID: ${stageId || '阶段编号或标题'}`,
    'SOURCE_RANGE: 第1章至第30章',
    'FUNCTION: 触发事件',
    'PROTAGONIST_RELATION: 主角直接行动',
    'SYNOPSIS: 这一段的起因、较量和结果，两三句话',
    'STORY_BEATS:',
    '- 原书第1-12章：发生了什么，主角怎样推动了它',
    '- 原书第13-30章：局面怎样变化，主角受到什么直接影响',
    'PROTAGONIST_GOAL: 主角这一段要什么',
    'PROTAGONIST_ACTION: 主角为此做了什么',
    'PROTAGONIST_OBSTACLE: 谁或什么挡着主角',
    'PROTAGONIST_CHOICE: 主角在两难里选了什么，放弃了什么',
    'PROTAGONIST_RESULT: 主角得到或失去了什么',
    'PROTAGONIST_STATE_CHANGE: 身份、筹码、关系或认识从什么变成什么',
    'NEXT_HOOK: 留给下一段的具体问题；全书到这里完结的写“无”',
    'CONFLICT: 双方各要什么，谁占上风',
    'RESULT: 这一段结束时的局面',
    'EMOTIONAL_EFFECT: 观众看完的感受',
    'CHARACTERS:',
    '- 人物姓名',
    EVIDENCE_TEMPLATE,
    '</CARD>',
  )

/** A card that names no episodes, or some of another stage, gets those of the stage that was asked for. */
function withinStage(card: UnknownRecord, first: number, last: number): UnknownRecord {
  const start = finiteNumber(card.targetEpisodeStart) ?? 0
  const end = finiteNumber(card.targetEpisodeEnd) ?? 0
  return first <= start && start <= end && end <= last
    ? card
    : { ...card, targetEpisodeStart: first, targetEpisodeEnd: last }
}

export const plotCardsHandler: AiTaskHandler<typeof TASK> = {
  ...readingMarkers(TASK),
  buildPrompt(input) {
    const { context } = input
    const lead = asRecord(context.leadSelection)
    const scope = lines(passSentence(context), focusSentence(context), gapSentence(context))
    return withPreamble(input, {
      system: lines(ROLE, MARKER_TEXT_ONLY, scope, CAUSE_RULES),
      user: blocks(
        lines(
          field('作品', context.sourceTitle),
          field('唯一主角视角', lead.name),
          field('主角补充', lead.userNote, '无'),
          field('当前阶段', jsonText(context.focusStage)),
          isRecord(context.focusCard) &&
            field('要重写的剧情卡（userNote 是作者的要求，必须照办）', jsonText(context.focusCard)),
          field('全书理解记忆', jsonText(context.bookUnderstanding)),
          field('全书基调记忆', jsonText(context.toneProfile)),
          field('原文范围', context.sourceText, NO_SOURCE),
        ),
        block('剧情卡要求', CARD_RULES),
        lines(MARKER_NOTE, TOLERANCE_NOTE),
        cardTemplate(textOf(asRecord(context.focusStage).id)),
      ),
    })
  },
  finalizeWithInput(draft, { context }) {
    const stage = asRecord(context.focusStage)
    const [first, last] = [finiteNumber(stage.targetEpisodeStart), finiteNumber(stage.targetEpisodeEnd)]
    return first && last
      ? { ...draft, cards: recordList(draft.cards).map((card) => withinStage(card, first, last)) }
      : draft
  },
}

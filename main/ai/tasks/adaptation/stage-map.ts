// The stages of the protagonist's way through the book. A pass over the whole book also tells its tone, and what later
// tasks are to remember of it.
import { neighboursOf } from '@shared/adaptation/stages'
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asRecord, finiteNumber, isRecord } from '@shared/values'
import {
  chunkOf,
  EVIDENCE_TEMPLATE,
  jsonText,
  MARKER_NOTE,
  MARKER_TEXT_ONLY,
  NO_SOURCE,
  readingMarkers,
  TONE_TEMPLATE,
} from './marker-text'

const TASK = 'adaptation-stage-map'

const ROLE =
  '你是长篇小说改编的结构编辑，做过多部由百万字网文改成的竖屏短剧。你看的是主角处境的变化：他从哪里出发，被什么逼着走，在哪一步回不了头，观众在哪里等到回报。不写分集大纲。'

const TRACE_RULE = '每个结论都要能追溯到章节证据；原文没有写到的，不推测，不补全。'

const CHUNK_MEMORY = '不要返回全书基调，也不要返回全书理解，以免各分块重复；只返回本段范围内的阶段候选。'

const BOOK_MEMORY =
  '同时返回全书基调（TONE，15 个字段）和全书理解（BOOK_UNDERSTANDING，6 个字段）。全书理解是后续拆卡、理人物时唯一的全书记忆，要让没读过原书的人也能接着工作；COVERAGE_NOTE 写明它依据的是哪些章节、哪里没有读到。'

const STAGE_MEMORY = '只返回这一个阶段，不要返回全书基调和全书理解。'

const CHUNK_FIELDS =
  '只填能核对的内容：标题、原书起止章、阶段目标、关键转折、主角事件、证据。主角事件 1-3 条，每条写主角做了什么、因此改变了什么。起止状态、情感需求等弧光字段由最终聚合补全，缺省值由脚本填写；模板里其余字段整行省略，不要为了填满而编造。'

const ALL_FIELDS = lines(
  'STAGE 的字段全部填写。起始状态与结束状态要能看出差别：身份、筹码、关系、处境，至少有一样变了。',
  '主角事件 2-6 条，按原书顺序，每条写主角的一次行动、对抗或选择，以及它造成的局面变化。“逐渐成长”“走向成熟”这类主题词不是事件。',
)

function episodesRule({ focusStage }: AiTaskContext, episodes: number): string {
  const { targetEpisodeStart: first, targetEpisodeEnd: last } = asRecord(focusStage)
  if (first && last) return `目标集数保持第${textOf(first)}集至第${textOf(last)}集，其他阶段已经排好。`
  return `各阶段的目标集数首尾相接、互不重叠，合起来正好是第1集至第${episodes}集。戏多的阶段多分，过场多的少分，不按章数平均。`
}

const LEAD_RULE =
  '主角已由用户指定。不要识别、猜测或返回主角候选，所有事件都围绕这位主角来组织；主角不在场的事件，只在改变了主角的处境时才写。'

const STAGE_TEMPLATE = lines(
  '<STAGE>',
  'TITLE: 像一段故事的名字，看得出主角在这一段里做什么',
  'SOURCE_RANGE: 第1章至第30章',
  'TARGET_RANGE: 第1集至第20集',
  'START_STATE: 主角进入这一段时的处境',
  'END_STATE: 主角离开这一段时的处境',
  'GOAL: 主角这一段要得到什么',
  'OBSTACLE: 谁或什么挡着，凭什么挡得住',
  'PERSONALITY: 这一段里由行动看出的性格',
  'EMOTIONAL_NEED: 主角嘴上不说、心里缺的东西',
  'TURNING_POINT: 使局面回不去的那件事',
  'STAGE_PAYOFF: 观众在这一段末尾等到的回报',
  'TRANSITION_HOOK: 把人带进下一段的问题；全书最后一段写“无”',
  'PROTAGONIST_EVENTS:',
  '- 主角做了什么，局面因此怎样改变',
  EVIDENCE_TEMPLATE,
  '</STAGE>',
)

const BOOK_TEMPLATE = lines(
  '<BOOK_UNDERSTANDING>',
  'WHOLE_BOOK_SUMMARY: 从开端到结局的因果，300 字以内',
  'MAJOR_STORY_LINES:',
  '- 一条主线，以及它怎样影响主角',
  'KEY_TURNING_POINTS:',
  '- 第几章发生了什么，什么从此改变',
  'PROTAGONIST_ARC: 主角从怎样的人变成怎样的人，代价是什么',
  'COVERAGE_NOTE: 依据的章节范围，以及没有读到的部分',
  EVIDENCE_TEMPLATE,
  '</BOOK_UNDERSTANDING>',
)

function passSentence(context: AiTaskContext): string {
  if (context.adaptationChunkPass) return `当前是原文分块 ${chunkOf(context)}，只记录本块可证实的阶段候选。`
  return context.adaptationSynthesis ? '当前是多个分块候选的最终聚合。' : '当前是完整原文扫描。'
}

function taskSentence({ focusStage }: AiTaskContext): string {
  if (!isRecord(focusStage)) {
    return '围绕用户确认的主角，把全书压缩成 4-5 个故事阶段，并给出每个阶段对应的目标集数。'
  }
  return `只重新分析阶段 ${textOf(focusStage.index)}“${textOf(focusStage.title)}”，只返回这一个阶段。`
}

export const stageMapHandler: AiTaskHandler<typeof TASK> = {
  ...readingMarkers(TASK),
  buildPrompt(input) {
    const { context } = input
    const isChunk = Boolean(context.adaptationChunkPass)
    const episodes = finiteNumber(context.targetEpisodeCount) || 80
    const isWhole = !isChunk && !isRecord(context.focusStage)
    const memory = isWhole ? BOOK_MEMORY : isChunk ? CHUNK_MEMORY : STAGE_MEMORY
    const { previousStage, nextStage } = neighboursOf(context.focusStage, context.stages)
    return withPreamble(input, {
      system: lines(ROLE, MARKER_TEXT_ONLY, passSentence(context), taskSentence(context), memory, TRACE_RULE),
      user: blocks(
        lines(
          field('作品', context.sourceTitle),
          field('目标集数', episodes),
          field('主角确认', jsonText(context.leadSelection ?? {})),
          previousStage && field('前一阶段（本阶段从它的结尾接起）', jsonText(previousStage)),
          nextStage && field('后一阶段（本阶段要能接到它的开头）', jsonText(nextStage)),
          field('章节索引', jsonText(context.chapterManifest ?? [])),
          field('原文分块', context.sourceText, NO_SOURCE),
        ),
        numbered(
          isChunk ? CHUNK_FIELDS : lines(ALL_FIELDS, episodesRule(context, episodes)),
          `不要写第 1 集到第 ${episodes} 集的逐集大纲。`,
          LEAD_RULE,
          memory,
          '不写正文、台词和任何单集内容。',
          MARKER_NOTE,
        ),
        STAGE_TEMPLATE,
        isWhole && TONE_TEMPLATE,
        isWhole && BOOK_TEMPLATE,
      ),
    })
  },
}

// Two looks at the chapter in hand: how well it is written, and what could come of it.

import { extractJsonList, extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  field,
  isShortDrama,
  JSON_ONLY,
  lines,
  optionalBlock,
  requirements,
  textOf,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { readRecords, readTags } from '@shared/ai/reply-values'
import type { ChapterAnalysis } from '@shared/ai/tasks/story'
import type { AiTaskContext } from '@shared/ai/types'
import { scalarTextList, textFields } from '@shared/values'
import { DEFAULT_INSPIRATION_FOCUS, INSPIRATION_FOCUSES } from '@shared/workspace/story-kinds'
import { formatCharacters } from '../prompt/cast'
import { resolveWritingStyleInstruction } from '../prompt/references'
import {
  formatOpenPlotThreads,
  formatOutlineItems,
  formatWorldviewEntries,
  passagesBlock,
  workflowDocumentBlocks,
} from '../prompt/story'
import { castTieBlocks, constraintsBlock, givenTexts, jsonListField, titleAndGenre } from './material'

const NOVEL = {
  unit: '章节',
  volume: '分卷',
  summary: '章节摘要',
  outline: '大纲',
  work: '小说',
  analyst: '小说章节分析助手',
  focusRule: '每张卡片都必须服务于本章的事件、人物动机、情绪推进或章尾钩子，用上已有的人物和设定，换一本书就不成立。',
}

const DRAMA: typeof NOVEL = {
  unit: '分集',
  volume: '分集组',
  summary: '分集集纲',
  outline: '分集集纲',
  work: '微短剧剧本',
  analyst: '微短剧单集剧本分析助手',
  focusRule:
    '每张卡片都必须服务于本集的事件、付费卡点、情绪反转、场景冲突或集尾承接压力，落到拍得出的动作和台词上，不要写小说式的内心独白。',
}

const FOCUS_CRAFT: Record<string, string> = {
  标题灵感: '给出可以直接用的标题，并说明它许诺了什么、藏住了什么',
  开篇钩子: '给出开头的第一个画面或第一句话，让人立刻想问一个问题',
  场景火花: '给出一个具体场面：地点、在场的人、一件物件，以及让局面变味的那个动作',
  剧情转折: '写清读者原以为什么、实际是什么，以及前文哪个细节可以当作铺垫',
  设定补完: '补一条此刻就用得上的规则，连同它的代价和谁会钻它的空子',
  人物动机: '写清此人嘴上要什么、心里要什么，以及哪个小动作会泄露出来',
} satisfies Record<(typeof INSPIRATION_FOCUSES)[number], string>

const EMPTY_ANALYSIS: ChapterAnalysis = {
  overview: '',
  pacing: '',
  tension: '',
  continuity: '',
  highlights: [''],
  risks: [''],
  revisionActions: [''],
}

const wordsOf = (context: AiTaskContext) => (isShortDrama(context) ? DRAMA : NOVEL)

function materialBlocks(context: AiTaskContext, outline: string): string {
  return blocks(
    block('相关世界观', formatWorldviewEntries(context.worldviewEntries)),
    block('相关角色', formatCharacters(context.characters)),
    castTieBlocks(context, { organizations: '相关组织', relationships: '角色关系', memberships: '成员归属' }),
    block(`相关${outline}`, formatOutlineItems(context.outlineItems)),
  )
}

export const chapterAnalysisHandler: AiTaskHandler<'chapter-analysis'> = {
  name: 'chapter-analysis',
  outputType: 'json',
  defaultCapabilities: ['settings', 'chapters', 'analysis'],
  buildPrompt(input) {
    const { context } = input
    const { unit, volume, summary, outline, analyst } = wordsOf(context)
    return askInForm(input, EMPTY_ANALYSIS, {
      system: `你是${analyst}。${JSON_ONLY}字段必须包含 ${Object.keys(EMPTY_ANALYSIS).join('、')}。`,
      user: blocks(
        `请分析当前${unit}的写作质量和可以改进的地方。`,
        lines(
          titleAndGenre(context),
          field(`当前${volume}`, context.chapterVolumeTitle),
          field(`当前${unit}标题`, context.chapterTitle),
          field(`当前${summary}`, context.chapterSummary),
          field(`当前${unit}状态`, context.chapterStatus),
          field(`当前${unit}预估字数`, context.chapterWordTarget),
          field(`当前${unit}实际字数`, context.chapterWordCount),
          block(`当前${unit}正文`, textOf(context.chapterContent)),
        ),
        materialBlocks(context, outline),
        requirements(
          `overview 用一两句话概括当前${unit}的完成度、情绪和最主要的问题。`,
          'pacing、tension、continuity 各写一句简短的中文评语，分别谈节奏、张力和连贯。',
          'highlights 写 2 到 4 条值得保留的地方。',
          'risks 写 2 到 4 条会让人弃读或日后难以圆回来的地方。',
          'revisionActions 写 3 到 5 条可以直接执行的修改建议：改哪一处，改成什么样。',
          '紧贴实际正文，每个判断都指得出依据，不说放在哪一篇都成立的话。',
          isShortDrama(context) &&
            '同时留意剧本格式、场景头、角色台词、OS/VO、付费卡点和带入下一集的承接压力，不要用小说段落的审美来评判。',
        ),
      ),
    })
  },
  normalize(reply) {
    const analysis = extractJsonObject(reply)
    return {
      ...textFields(analysis, 'overview', 'pacing', 'tension', 'continuity'),
      highlights: scalarTextList(analysis.highlights),
      risks: scalarTextList(analysis.risks),
      revisionActions: scalarTextList(analysis.revisionActions),
    }
  },
  texts: textsUnder('overview', 'pacing', 'tension', 'continuity', 'highlights', 'risks', 'revisionActions'),
  validate: ({ overview }) => overview !== '',
  describeValidationErrors: () => ['overview 缺失'],
}

const DOCUMENTS_LENGTH = 3000
const INSPIRATION_FORM = { entries: [{ type: '', title: '', content: '', tags: [''] }] }

export const inspirationPackHandler: AiTaskHandler<'inspiration-pack'> = {
  name: 'inspiration-pack',
  outputType: 'json',
  defaultCapabilities: ['settings', 'inspiration', 'chapters', 'writing-style'],
  buildPrompt(input) {
    const { context } = input
    const { unit, work, focusRule } = wordsOf(context)
    const focus = textOf(context.focusType) || DEFAULT_INSPIRATION_FOCUS
    return askInForm(input, INSPIRATION_FORM, {
      system: `你是${work}灵感助手。${JSON_ONLY}对象必须包含 entries，其中每一条都包含 type、title、content、tags。`,
      user: blocks(
        `请为当前项目生成一组可以直接保存的${unit}灵感卡片。`,
        lines(
          titleAndGenre(context),
          field(`当前${unit}标题`, context.chapterTitle),
          field(`当前${unit}摘要`, context.chapterSummary),
          block(`当前${unit}正文`, textOf(context.chapterContent)),
        ),
        lines(field('灵感焦点', focus), jsonListField('已有灵感标题', context.existingInspirationTitles)),
        materialBlocks(context, '大纲'),
        optionalBlock('未收伏笔 / 活跃剧情线', formatOpenPlotThreads(context.plotThreads)),
        passagesBlock(context),
        workflowDocumentBlocks('项目流程文档', context, { characters: DOCUMENTS_LENGTH }),
        constraintsBlock(context),
        optionalBlock('主文风参考', textOf(context.referenceStyleContext)),
        optionalBlock('桥段池参考（只借结构功能，用于新情节设计）', textOf(context.referenceBeatPoolContext)),
        optionalBlock('实际注入的知识来源', input.knowledgeBlock),
        optionalBlock('当前挂载 skills', input.skillsBlock),
        requirements(
          'entries 包含 4 张卡片，是四条不同的路，而不是同一个点子的四种说法；至少一张出人意料，都不与已有灵感重复。',
          `type 只能是 ${INSPIRATION_FOCUSES.join(' / ')} 之一，本次围绕“${focus}”。`,
          `content 60 到 140 字，直接写点子本身，不写“可以考虑”之类的建议：${FOCUS_CRAFT[focus] ?? '写清谁做了什么、带来什么后果'}。`,
          'tags 是 2 到 4 个简短标签。',
          resolveWritingStyleInstruction(context),
          focusRule,
          '从桥段池只借冲突功能、反转机制、节拍位置和钩子的用法，不得照搬人物、设定、台词或具体事件。',
        ),
      ),
    })
  },
  normalize(reply) {
    const entries = extractJsonList(reply, 'entries')
    if (!entries) throw new Error('AI 没有返回有效灵感卡片')
    const cards = readRecords(entries, 'title', 'content').map((card) => ({
      ...givenTexts(card, 'type', 'title', 'content'),
      tags: readTags(card.tags),
    }))
    return { entries: cards.filter(({ title, content }) => title || content) }
  },
  texts: textsUnder('content'),
  validate: () => true,
}

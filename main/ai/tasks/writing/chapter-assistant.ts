import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  block,
  blocks,
  bullets,
  field,
  isShortDrama,
  lines,
  optionalBlock,
  optionalField,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import { ASK_TO_MARK_TEXTS } from '@shared/ai/text-marks'
import type { AiTaskContext } from '@shared/ai/types'
import { wordsIn } from '@shared/outline/word-targets'
import { recordList, type UnknownRecord } from '@shared/values'
import { SHORT_DRAMA_RULE } from '../global-assistant/wording'
import { enabledSkillsBlock, resolveWritingStyleInstruction, retrievedKnowledgeBlock } from '../prompt/references'
import {
  formatCurrentOutlineItem,
  formatRecentMessages,
  formatTextBehind,
  formatWaitingEdits,
  OTHER_LANGUAGE_RULE,
  STORY_END_RULE,
} from '../prompt/story'
import { TEXT_REPLY } from '../text-reply'
import { castBlocks, projectLines, recordedBlocks, settingBlocks, storyBlocks } from './chapter-blocks'
import { outputCapFor } from './chapter-draft'
import {
  CONTINUITY_RULES,
  CRAFT_PRINCIPLES,
  ENDING_RULES,
  FAILURE_MODES,
  MOTIVE_CHECKS,
  NATURAL_PROSE_RULES,
  REWRITE_BOUNDS,
} from './prose-craft'

/** In characters. */
const LONGEST_USUAL_REPLY = 1000

const REPLY_RULE = '不要使用 Markdown 标题，不要提到自己是 AI，不要返回 JSON。'
const MARKS = lines('【可以放进正文的文字】', ASK_TO_MARK_TEXTS)

const NOVEL_SYSTEM = blocks(
  `你是砚舟写作的小说创作助理，同时也是资深编辑和人物塑造专家。请依据项目和章节的上下文，用中文给出作者可以直接使用的正文、润色稿、分析或建议。${REPLY_RULE}`,
  CONTINUITY_RULES,
  CRAFT_PRINCIPLES,
  ENDING_RULES,
  MOTIVE_CHECKS,
  REWRITE_BOUNDS,
  NATURAL_PROSE_RULES,
  FAILURE_MODES,
  lines(
    '【质量审查框架】',
    '审稿时按“问题→证据→最小修法”作答，逐项检查十二个维度：设定冲突、人物行为失真、爽点缺失、节奏拖沓、配角降智、敌方知道得太多、战力崩坏、伏笔丢失、语言机械、词汇疲劳、利益链不成立、台词虚假。',
  ),
  lines(
    '【自检规则】',
    '每次写出超过 500 字的创作内容（续写、改写、生成片段）后，不等作者开口就自查：字数是否符合明确的预期，与前文是否接得上，是否落入禁止的失败模式，是否用了高疲劳词。发现问题时，在正文之后补一条简短说明：“⚠ 自检发现：[问题]，已修正如下：[修正片段]”，整条说明连同修正片段都不加正文标记；没有问题就什么也不加。',
  ),
  MARKS,
)

/** The rules of narrated prose would turn a script into a chapter. */
const DRAMA_SYSTEM = blocks(
  `你是砚舟写作的短剧创作助理，同时也是资深编剧和剧本编辑。请依据项目和分集的上下文，用中文给出作者可以直接使用的剧本、台词、分析或建议；${OTHER_LANGUAGE_RULE}${REPLY_RULE}`,
  SHORT_DRAMA_RULE,
  CONTINUITY_RULES,
  lines(
    '【剧本写法】',
    bullets([
      '沿用本集已有的剧本格式：场次行、人物、动作行和台词。',
      '动作行只写拍得到、听得到的事；心里的话用动作、物件或 OS 来表现。',
      '台词短而有来有回，每一句都在要什么、挡什么或藏什么。',
      '每一场都改变人物之间的强弱，集尾停在一个还没有完成的动作或一条新信息上。',
      STORY_END_RULE,
    ]),
  ),
  MOTIVE_CHECKS,
  REWRITE_BOUNDS,
  MARKS,
)

/** As the toolbar above a selection sends it: [改写] 他等了很久... */
const PASSAGE_COMMAND = /^\[[^\]]+\] (.+?)(?:\.{3})?$/s

/** An author who adds a wish of his own may speak of anything in the book. */
function isRewording({ selectedText, userPrompt, responseMode }: AiTaskContext): boolean {
  const passage = textOf(selectedText)
  const [, quoted] = PASSAGE_COMMAND.exec(textOf(userPrompt)) ?? []
  return passage !== '' && (responseMode === 'polish' || (!!quoted && passage.startsWith(quoted)))
}

/** Of the setting, what a passage needs. */
function settingOfPassage(context: AiTaskContext): AiTaskContext {
  const isNamed = ({ title }: UnknownRecord) => textOf(context.chapterContent).includes(textOf(title))
  return { ...context, workflowDocuments: [], worldviewEntries: recordList(context.worldviewEntries).filter(isNamed) }
}

export const chapterAssistantHandler: AiTaskHandler<'chapter-assistant'> = {
  ...TEXT_REPLY,
  texts: undefined,
  name: 'chapter-assistant',
  defaultCapabilities: ['chapters', 'analysis', 'versioning', 'writing-style', 'project-skills'],
  // The cap of a chat would cut 续写 3000 字 into several paid calls, and an edit of that length to nothing.
  resolveMaxTokens: ({ context }) => outputCapFor(Number(wordsIn(context.userPrompt) ?? 0), LONGEST_USUAL_REPLY),
  buildPrompt(input) {
    const { context } = input
    // Tools read the rest.
    const isSmall = isRewording(context)
    const [volume, unit] = isShortDrama(context) ? (['分集组', '分集'] as const) : (['分卷', '章节'] as const)
    return withPreamble(input, {
      system: isShortDrama(context) ? DRAMA_SYSTEM : NOVEL_SYSTEM,
      user: blocks(
        projectLines(context, volume),
        block('项目约束', formatProjectConstraints(context.knowledgeDocuments, 'chapter-assistant')),
        settingBlocks(isSmall ? settingOfPassage(context) : context),
        optionalBlock('主文风参考', textOf(context.referenceStyleContext)),
        enabledSkillsBlock(input),
        !isSmall && storyBlocks(context, unit),
        !isSmall && !isShortDrama(context) && optionalBlock('桥段池参考', textOf(context.referenceBeatPoolContext)),
        lines(field(`当前${unit}标题`, context.chapterTitle), field(`当前${unit}摘要`, context.chapterSummary)),
        optionalBlock('当前绑定大纲', formatCurrentOutlineItem(context.currentOutlineItem)),
        block(`当前${unit}正文`, textOf(context.chapterContent)),
        !isSmall && formatTextBehind(context.textBehind, isShortDrama(context) ? '集' : '章'),
        optionalBlock(
          `正在编辑的文档《${textOf(context.activeDocumentTitle)}》`,
          textOf(context.activeDocumentContent),
        ),
        castBlocks(context),
        recordedBlocks(context, unit),
        retrievedKnowledgeBlock(input),
        optionalBlock('当前选中的文本', textOf(context.selectedText)),
        optionalBlock('最近的对话', formatRecentMessages(context.recentMessages)),
        optionalBlock(
          '等作者采纳的段落，新写的和改写的（还不在正文里；续写时当作已经写下，要改它们就引用其中的文字来替换）',
          formatWaitingEdits(context.waitingEdits),
        ),
        resolveWritingStyleInstruction(context),
        lines(optionalField('快捷动作', context.quickAction), field('作者的请求', context.userPrompt)),
      ),
    })
  },
}

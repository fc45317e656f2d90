// Another wording for one card. It is meant to be quick, and so carries neither standards nor the project.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { withoutFence, withoutMarkdown } from '@shared/ai/manuscript'
import { block, blocks, field, requirements } from '@shared/ai/prompt-layout'
import { asRecord, asText, isRecord, trimmedText } from '@shared/values'
import { REVIEW_TASK } from '../basis'

type Input = PromptInput<'short-drama-review-card-inspiration'>

const ROLE =
  '你是中文短剧的快速改写搭档。当前任务只是给一张卡片抽取一个新写法，不做完整审阅，不展开长篇分析。只返回 JSON，不要 markdown。'

const FORM = { suggestion: { title: '', explanation: '', replacementText: '' } }

function buildPrompt({ context }: Input) {
  const passage = trimmedText(context.sourceText, 1200)
  const user = blocks(
    '请根据作者的临时要求，为当前片段给出一个可以直接替换的新写法。',
    field('作者要求', trimmedText(context.userInstruction, 1000), '换一个更自然、更有戏的写法。'),
    block('当前原文', passage),
    block('卡片当前建议', trimmedText(context.currentSuggestion, 1200), '无'),
    block('原文附近上下文（只用于理解语气和衔接，不要改写整段）', trimmedText(context.surroundingText, 2400), passage),
    requirements(
      '只改当前片段，不审阅其他内容。',
      'replacementText 是可以原位替换的成稿，沿用原文的剧本格式；优先满足作者的要求，表达可以大胆地换，不要与原文或当前建议雷同。',
      '不打分，不讲审阅规则，不检查台词字数，不做跨集分析。',
      '不会自动修改正文，是否采用由作者稍后决定。',
      'explanation 只用一句短话说明这一版的方向。',
    ),
    block('只返回', JSON.stringify(FORM)),
  )
  return { system: ROLE, user, form: FORM }
}

function normalize(reply: string, { context }: Input) {
  const parsed = extractJsonObject(reply)
  const { title, explanation, replacementText } = asRecord(isRecord(parsed.suggestion) ? parsed.suggestion : parsed)
  const wording = withoutMarkdown(withoutFence(asText(replacementText)), asText(context.sourceText))
  // The passage itself is no new wording, and a card that changes nothing cannot be stored.
  const isNew = wording !== trimmedText(context.sourceText)
  // The author has asked for the wording; what a model leaves out around it must not cost them that.
  return {
    suggestion: {
      title: trimmedText(title) || '换一个写法',
      explanation: trimmedText(explanation) || '按作者的要求改写。',
      replacementText: isNew ? wording : '',
    },
  }
}

export const cardInspirationHandler: AiTaskHandler<'short-drama-review-card-inspiration'> = {
  ...REVIEW_TASK,
  name: 'short-drama-review-card-inspiration',
  // The page tells the author to draw again, which costs no more than a repair pass.
  repairOnValidationFailure: false,
  buildPrompt,
  normalize,
  validate: ({ suggestion }) => suggestion.replacementText !== '',
}

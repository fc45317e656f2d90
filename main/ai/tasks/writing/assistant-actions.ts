// Tells a question from a wish to change something, and turns such a wish into one action that the author can confirm.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  field,
  JSON_ONLY,
  lines,
  numbered,
  optionalBlock,
  SCRIPT_OF_AUTHOR,
  textOf,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { ASSISTANT_COMMANDS, type AssistantActionProposal } from '@shared/ai/tasks/writing'
import type { AiTaskContext } from '@shared/ai/types'
import { asRecord, isOneOf, textFields } from '@shared/values'

const EMPTY_PROPOSAL: AssistantActionProposal = {
  commandType: '',
  target: '',
  reason: '',
  title: '',
  summary: '',
  destructive: false,
  requiresConfirmation: true,
  payload: {},
}

const NEEDED_PAYLOAD: Record<string, string[]> = {
  'insert-into-chapter': ['content'],
  'update-chapter-title': ['value'],
  'update-chapter-summary': ['value'],
  'create-outline-item': ['title', 'summary'],
}

function chapterLines(context: AiTaskContext): string {
  return lines(
    field('项目标题', context.projectTitle),
    field('项目题材', context.projectGenre),
    field('当前章节标题', context.chapterTitle),
    field('当前章节摘要', context.chapterSummary),
  )
}

function requestBlocks(context: AiTaskContext): string {
  return blocks(
    block('当前选中文本', textOf(context.selectedText)),
    lines(field('快捷动作', context.quickAction, '自由提问'), field('用户请求', context.userPrompt)),
  )
}

function proposalFaults({ commandType, payload }: AssistantActionProposal): string[] {
  if (!isOneOf(commandType, ASSISTANT_COMMANDS)) return ['commandType 不在动作白名单内']
  const missing = (NEEDED_PAYLOAD[commandType] ?? []).filter((name) => !textOf(payload[name]))
  const lacksMode =
    commandType === 'insert-into-chapter' && !isOneOf(payload.mode, ['cursor', 'append', 'replace-selection'])
  return [...missing, ...(lacksMode ? ['mode'] : [])].map((name) => `payload.${name} 缺失或无效`)
}

const INTENT_FORM = { intent: 'chat', reason: '' }

export const assistantIntentHandler: AiTaskHandler<'assistant-intent'> = {
  name: 'assistant-intent',
  outputType: 'json',
  defaultCapabilities: ['chapters'],
  buildPrompt: (input) =>
    askInForm(input, INTENT_FORM, {
      system: `你是小说写作助手的意图路由器。${JSON_ONLY}对象必须包含 intent 和 reason。`,
      user: blocks(
        '请判断用户的请求更适合：（1）普通的对话回答（chat），还是（2）一条可执行的写作动作提案（proposal）。',
        chapterLines(input.context),
        requestBlocks(input.context),
        block(
          '判断规则',
          numbered(
            '提问、讨论、想要建议或分析，选 chat。',
            '明确要求改写、替换、设为标题或摘要、新建大纲节点、更新工作流文件或写入知识库，选 proposal。',
            'intent 只能是这两个值之一。',
            'reason 用一句 20 到 60 字的中文说明依据。',
          ),
        ),
      ),
    }),
  normalize(reply) {
    const { intent, reason } = extractJsonObject(reply)
    return { intent: textOf(intent).toLowerCase() === 'proposal' ? 'proposal' : 'chat', reason: textOf(reason) }
  },
  texts: textsUnder('reason'),
  validate: ({ reason }) => reason !== '',
  describeValidationErrors: () => ['reason 缺失'],
}

export const assistantActionProposalHandler: AiTaskHandler<'assistant-action-proposal'> = {
  name: 'assistant-action-proposal',
  outputType: 'json',
  defaultCapabilities: ['chapters', 'outline'],
  buildPrompt: (input) =>
    askInForm(input, EMPTY_PROPOSAL, {
      system: `你是小说写作助手的动作提案生成器。${JSON_ONLY}只能从受控白名单里选一个动作；对象必须包含 ${Object.keys(EMPTY_PROPOSAL).join('、')}。`,
      user: blocks(
        '请把用户的请求转成一条单步的、可由用户确认的写作动作。',
        block('允许动作白名单', numbered(...ASSISTANT_COMMANDS)),
        lines(chapterLines(input.context), block('当前章节正文', textOf(input.context.chapterContent))),
        requestBlocks(input.context),
        optionalBlock('检索到的项目记忆与参考资料', input.knowledgeBlock),
        block(
          '生成规则',
          numbered(
            '只给一个动作。',
            '插入正文时，payload 包含 content 和 mode，mode 取 cursor、append 或 replace-selection。',
            '更新标题时，payload 包含 value。',
            '更新摘要时，payload 包含 value。',
            '新建大纲节点时，payload 至少包含 title 和 summary。',
            '会覆盖已有内容的动作，destructive 和 requiresConfirmation 都必须是 true。',
            'title 和 summary 显示在确认卡片上，要简短。',
            `所有文字使用简体中文（${SCRIPT_OF_AUTHOR}）。`,
          ),
        ),
      ),
    }),
  normalize(reply) {
    const answer = extractJsonObject(reply)
    const destructive = answer.destructive === true
    return {
      ...textFields(answer, 'commandType', 'target', 'reason', 'title', 'summary'),
      destructive,
      requiresConfirmation: destructive || answer.requiresConfirmation !== false,
      payload: asRecord(answer.payload),
    }
  },
  texts: textsUnder('reason', 'summary', 'payload'),
  validate: (proposal) => proposalFaults(proposal).length === 0,
  describeValidationErrors: proposalFaults,
}

// A screenplay, or its project bible, written beside the episodes and never into them.

import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { readManuscript } from '@shared/ai/manuscript'
import { blocks, field, lines, optionalBlock, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { ScreenplayCreation, ScreenplayProfile } from '@shared/ai/tasks/screenplay'
import { asRecord, choice, isRecord, scalarText, trimmedText } from '@shared/values'
import { formatCharacterRelationships, formatCharacters, formatOrganizations } from '../prompt/cast'
import { writingRules } from '../prompt/references'
import {
  formatOpenPlotThreads,
  formatOutlineItems,
  formatWorldviewEntries,
  workflowDocumentBlocks,
} from '../prompt/story'
import { splitScreenplayReply } from './reply'

const ROLE =
  '你是独立影视剧本创作引擎。只处理 screenplay-create，不写入正式短剧章节，也不调用 short-drama 流程。按云端 Skill 契约返回完整 Markdown 剧本；若模型支持结构化输出，也可返回 JSON，但不要代码围栏。'

function normalizeProfile(value?: unknown): ScreenplayProfile {
  const given = asRecord(value)
  return {
    ...given,
    id: 'screenplay-v2',
    version: scalarText(given.version) || '2.0',
    mode: choice(given.mode, ['M1', 'M2'], 'M1'),
    rhythm: choice(given.rhythm, ['R1', 'R2', 'R3', 'R4', 'R5', 'R6'], 'R1'),
    episodic: given.episodic !== false,
  }
}

type Input = PromptInput<'screenplay-create'>

/** The skills take for fact what is called 已有资料. */
function bookBlocks({ context }: Input): string {
  return blocks(
    optionalBlock('已有资料·项目约束', formatProjectConstraints(context.projectConstraints, 'tagged')),
    optionalBlock('已有资料·角色', formatCharacters(context.characters)),
    optionalBlock('已有资料·角色关系', formatCharacterRelationships(context.relationships, context.characters)),
    optionalBlock('已有资料·组织', formatOrganizations(context.organizations)),
    optionalBlock('已有资料·大纲', formatOutlineItems(context.outlineItems)),
    optionalBlock('已有资料·世界观', formatWorldviewEntries(context.worldviewEntries)),
    optionalBlock('已有资料·未收伏笔', formatOpenPlotThreads(context.plotThreads)),
    workflowDocumentBlocks('已有资料·流程文档', context),
  )
}

function buildPrompt(input: Input) {
  const { context } = input
  const profile = isRecord(context.profile) ? context.profile : normalizeProfile()
  const user = blocks(
    lines(
      `请按独立 Profile 生成剧本方案与候选草稿。Profile：${JSON.stringify(profile)}`,
      field('项目标题', context.projectTitle),
      field('题材', context.projectGenre),
      field('用户要求', context.userPrompt),
      field('已有资料', context.sourceText),
    ),
    bookBlocks(input),
    writingRules(context, '剧本格式或用户要求'),
    field('项目 skills', input.skillsBlock, '无'),
    '优先返回完整 Markdown 剧本正文（含场景、动作和对白，不能写成小说散文）。如确需结构化返回，可使用 profile、projectBrief、outline、draftText、reportMarkdown 字段。',
  )
  return withPreamble(input, { system: ROLE, user })
}

function normalize(reply: string): ScreenplayCreation {
  const { markdown, json } = splitScreenplayReply(reply)
  return {
    profile: normalizeProfile(json?.profile),
    projectBrief: json ? asRecord(json.projectBrief) : { markdown },
    outline: asRecord(json?.outline),
    draftText: readManuscript(trimmedText(json?.draftText) || markdown),
    reportMarkdown: trimmedText(json?.reportMarkdown) || markdown,
  }
}

export const screenplayCreateHandler: AiTaskHandler<'screenplay-create'> = {
  name: 'screenplay-create',
  outputType: 'text',
  maxSkills: 5,
  defaultCapabilities: [
    'settings',
    'worldview',
    'characters',
    'relations',
    'outline',
    'writing-style',
    'project-skills',
  ],
  buildPrompt,
  normalize,
  texts: textsUnder('draftText'),
  validate: ({ draftText }) => draftText !== '',
  describeValidationErrors: () => ['draftText 不能为空'],
}

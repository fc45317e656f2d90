// Turns one exchange with the assistant into changes that the author can review.

import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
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
import { readTags, readTexts } from '@shared/ai/reply-values'
import { CUT_MARK } from '@shared/assistant/cut-mark'
import { hasProposalContent, nameOfItem, readConstraintCreate, withoutEmptyFields } from '@shared/assistant/proposals'
import type { GlobalAssistantProposal } from '@shared/assistant/types'
import { FORM_CHOICES, FORM_RULE, tagsWithForm } from '@shared/characters/asked-form'
import { recordList, scalarTextList, textFields, type UnknownRecord } from '@shared/values'
import { formatTags } from '../prompt/cast'
import { formatKnowledgeDocuments, formatTalk, formatWaitingProposal, takeRecords } from './material'
import { GLOBAL_ASSISTANT_CAPABILITIES, LOCKED_RULE, modeLines, SHORT_DRAMA_RULE } from './wording'

const DEFAULT_SUMMARY = '已生成一组可确认的全局设定写回提案。'
const MAX_CONSTRAINTS = 5
const MAX_ITEMS = 6
const MAX_NOTES = 8
const MAX_OMITTED = 80
const MAX_TAGS = 8
const NO_REASON = '助手没有说明理由。'

const readWorldview = (item: UnknownRecord) => textFields(item, 'type', 'title', 'content')

const readCharacter = (item: UnknownRecord) => ({
  ...textFields(item, 'name', 'role', 'description'),
  tags: tagsWithForm(readTags(item.tags, MAX_TAGS), item.form),
})

const readOrganization = (item: UnknownRecord) => ({
  ...textFields(item, 'name', 'type', 'description'),
  ...withoutEmptyFields({ motto: textOf(item.motto) }),
})

const readOutline = (item: UnknownRecord) => textFields(item, 'title', 'wordTarget', 'conflict', 'summary')

const readNewOutline = (item: UnknownRecord) => ({
  ...readOutline(item),
  ...withoutEmptyFields({ volume: textOf(item.volume) }),
})

const readMatchVolume = ({ matchVolume }: UnknownRecord) => withoutEmptyFields({ matchVolume: textOf(matchVolume) })
const readReason = ({ reason }: UnknownRecord) => ({ reason: textOf(reason) || NO_REASON })
const byTitle = (item: UnknownRecord) => ({ matchTitle: textOf(item.matchTitle), ...readReason(item) })
const byName = (item: UnknownRecord) => ({ matchName: textOf(item.matchName), ...readReason(item) })

/** An update stays when it names its target and changes something. */
function updates<Match extends object, Fields extends Record<string, string | string[] | undefined>>(
  list: unknown,
  readMatch: (item: UnknownRecord) => Match,
  readFields: (item: UnknownRecord) => Fields,
  readPlace: (item: UnknownRecord) => object = () => ({}),
) {
  return recordList(list).flatMap((item) => {
    const match = readMatch(item)
    const changed = withoutEmptyFields(readFields(item))
    return Object.values(match).every(Boolean) && Object.keys(changed).length > 0
      ? [{ ...match, ...readPlace(item), ...changed }]
      : []
  })
}

function normalize(text: string): GlobalAssistantProposal {
  const reply = extractJsonObject(text)
  const omitted = readTexts(reply.omitted, MAX_OMITTED)
  const incomplete: string[] = []
  function complete<Item extends object>(
    list: unknown,
    read: (item: UnknownRecord) => Item,
    ...required: (keyof Item)[]
  ): Item[] {
    const items = recordList(list).map(read)
    const isComplete = (item: Item) => required.every((name) => item[name])
    incomplete.push(...items.filter((item) => !isComplete(item)).map(nameOfItem))
    return items.filter(isComplete)
  }
  function capped<Item extends object>(items: Item[], max = MAX_ITEMS): Item[] {
    omitted.push(...items.slice(max).map(nameOfItem))
    return items.slice(0, max)
  }
  const proposal = {
    summary: textOf(reply.summary) || DEFAULT_SUMMARY,
    constraintCreates: capped(
      complete(reply.constraintCreates, readConstraintCreate, 'title', 'content'),
      MAX_CONSTRAINTS,
    ),
    worldviewCreates: capped(complete(reply.worldviewCreates, readWorldview, 'type', 'title', 'content')),
    worldviewUpdates: capped(updates(reply.worldviewUpdates, byTitle, readWorldview)),
    characterCreates: capped(complete(reply.characterCreates, readCharacter, 'name', 'description')),
    characterUpdates: capped(updates(reply.characterUpdates, byName, readCharacter)),
    characterDeletes: capped(complete(reply.characterDeletes, byName, 'matchName')),
    organizationCreates: capped(complete(reply.organizationCreates, readOrganization, 'name', 'type', 'description')),
    organizationUpdates: capped(updates(reply.organizationUpdates, byName, readOrganization)),
    outlineCreates: complete(reply.outlineCreates, readNewOutline, 'title', 'summary'),
    outlineUpdates: updates(reply.outlineUpdates, byTitle, readOutline, readMatchVolume),
    notes: readTexts(reply.notes, MAX_NOTES),
  }
  // Beside nothing else, they are for the repair pass.
  if (hasProposalContent(proposal)) omitted.push(...incomplete.filter(Boolean))
  return omitted.length > 0 ? { ...proposal, omitted } : proposal
}

const worldview = { type: '', title: '', content: '' }
const character = { name: '', role: '', description: '', tags: [''], form: FORM_CHOICES }
const organization = { name: '', type: '', description: '', motto: '' }
const outline = { title: '', wordTarget: '', conflict: '', summary: '' }

const TEMPLATE = {
  summary: '',
  constraintCreates: [
    {
      title: '',
      content: '',
      scope: 'project',
      weight: 'core|important|supporting',
      locked: true,
      reason: '',
      keywords: [''],
    },
  ],
  worldviewCreates: [worldview],
  worldviewUpdates: [{ matchTitle: '', reason: '', ...worldview }],
  characterCreates: [character],
  characterUpdates: [{ matchName: '', reason: '', ...character }],
  characterDeletes: [{ matchName: '', reason: '' }],
  organizationCreates: [organization],
  organizationUpdates: [{ matchName: '', reason: '', ...organization }],
  outlineCreates: [{ ...outline, volume: '' }],
  outlineUpdates: [{ matchTitle: '', matchVolume: '', reason: '', ...outline }],
  notes: [''],
  omitted: [''],
}

/** Every record that was sent, since an update must find its target among them. */
function existingRecords({ context }: PromptInput<'global-assistant-proposal'>): string {
  function listed(list: unknown, limits: Record<string, number>, line: (record: UnknownRecord) => unknown[]): string {
    const records = takeRecords(list, Number.POSITIVE_INFINITY, limits)
    return lines(...records.map((record) => `- ${scalarTextList(line(record)).join(' ｜ ')}`))
  }
  return blocks(
    block(
      '现有世界观（标题 ｜ 分类 ｜ 内容）',
      listed(context.worldviewEntries, { content: 300 }, ({ title, type, content }) => [title, type, content]),
    ),
    block(
      '现有角色（姓名 ｜ 定位 ｜ 人设 ｜ 标签）',
      listed(context.characters, { description: 240 }, ({ name, role, description, tags }) => [
        name,
        role,
        description,
        formatTags(tags),
      ]),
    ),
    block(
      '现有组织（名称 ｜ 类型 ｜ 说明）',
      listed(context.organizations, { description: 200 }, ({ name, type, description }) => [name, type, description]),
    ),
    block(
      '现有大纲（标题 ｜ 剧情）',
      listed(context.outlineItems, { summary: 120 }, ({ title, summary }) => [title, summary]),
    ),
    block('项目级约束', formatProjectConstraints(context.projectConstraints, 'global-assistant-proposal')),
    block('项目知识摘要', formatKnowledgeDocuments(takeRecords(context.knowledgeDocuments, 6, { content: 200 }))),
  )
}

export const globalAssistantProposalHandler: AiTaskHandler<'global-assistant-proposal'> = {
  name: 'global-assistant-proposal',
  outputType: 'json',
  defaultCapabilities: GLOBAL_ASSISTANT_CAPABILITIES,
  buildPrompt(input) {
    const { context } = input
    const isDrama = isShortDrama(context)
    return askInForm(input, TEMPLATE, {
      system: blocks(
        '你是这部作品的设定管理员。请把作者与助理刚才谈定的内容整理成写回提案，作者会逐条对照差异后再写入项目。你只做记录，不做创作：宁可少提一条，也不要替作者决定他没有说过的事。',
        isDrama && SHORT_DRAMA_RULE,
        LOCKED_RULE,
        JSON_ONLY,
      ),
      user: blocks(
        lines(
          field('项目标题', context.projectTitle),
          field('项目题材', context.projectGenre),
          modeLines(context.assistantMode),
        ),
        existingRecords(input),
        formatWaitingProposal(context.waitingProposal, input.contextWindow),
        optionalBlock('此前的对话（用户选定其中的内容时，从这里照抄；其余不收录）', formatTalk(context.recentMessages)),
        block('用户请求', textOf(context.userPrompt)),
        block('助理回复', textOf(context.assistantReply)),
        requirements(
          '只收录用户给出的事实，以及助理回复里明确的修改建议；两者不一致时以用户为准。备选方案、疑问和需要改正文的问题写进 notes。',
          `项目里已有的条目（包括别名、同一${isDrama ? '集' : '章'}）用 Updates，matchTitle、matchName 逐字照抄上面的标题或名称；确实没有的才用 Creates。`,
          `Updates 必须写 reason，只带要改的字段。带上的字段会整体替换原值，所以要写出修改后的完整内容；原文以“${CUT_MARK}”结尾、你又无从得知全文时，不要改这个字段，把改法写进 notes。`,
          '今后必须或不得怎样写的规则放 constraintCreates，世界里的客观事实放世界观，同一件事不要两边都放；已有的约束不再重复。',
          '只有用户明确要求删除或合并角色时才用 characterDeletes；角色死亡或退场属于更新。',
          `角色的 ${FORM_RULE}`,
          isDrama
            ? '一集一条集纲，标题写作“第N集：标题”，summary 写清开场压力、反转和集尾卡点。'
            : '大纲按剧情顺序排列，summary 写清起因、转折和结果。',
          `新增大纲的 volume 写用户指定的${isDrama ? '分组' : '分卷'}的标题或序号，项目里还没有的写全名，如“第二${isDrama ? '组' : '卷'}：归航”，会一起新建；没有指定就留空。修改大纲时，只有几卷有同名节点（如“尾声”）才写 matchVolume，指明是哪一卷的。`,
          `约束至多 ${MAX_CONSTRAINTS} 条，世界观、角色、组织的每个列表至多 ${MAX_ITEMS} 条，放不下的只把标题或名称逐个写进 omitted。没有内容的列表返回 []；完全无可写回时，在 notes 里说明原因。`,
          'summary 用一句话概括本次提案。',
        ),
      ),
    })
  },
  normalize,
  texts: textsUnder('summary', 'content', 'description', 'conflict', 'notes'),
  validate: (proposal) => proposal.summary !== '' && hasProposalContent(proposal),
  describeValidationErrors: (proposal) => [
    ...(proposal.summary.trim() ? [] : ['summary 不能为空，必须用一句话概括本次写回提案。']),
    ...(hasProposalContent(proposal) ? [] : ['写回提案为空。必须至少返回 1 条可落库提案或 notes。']),
  ],
}

// The global assistant cannot write to the project. These tools record what it would change, for the author's review.

import type { AgentToolGroup } from '@main/ai/agent/tool-groups'
import { readTags } from '@shared/ai/reply-values'
import type { AgentTool } from '@shared/ai/tools'
import { withOrigin } from '@shared/assistant/proposal-origin'
import {
  createEmptySettingProposalDraft,
  readConstraintCreate,
  type SettingProposalDraft,
  withoutEmptyFields,
} from '@shared/assistant/proposals'
import { CONSTRAINT_WEIGHTS } from '@shared/assistant/types'
import { FORM_RULE, tagsWithForm } from '@shared/characters/asked-form'
import { CHARACTER_FORMS } from '@shared/characters/types'
import { asText, scalarText, textFields, type UnknownRecord } from '@shared/values'
import { defineTool } from '../tool'
import { requiredText, textListParameter, textParameter } from './arguments'

const MAX_ITEMS = 80
const CAPS = { constraint: 12, worldview: 20, character: 20, outline: 40, organization: 12 }
/** An update replaces the whole text, so what is cut here would be lost there. No model writes as much at once. */
const MAX_CONTENT_LENGTH = 60_000
const MAX_TAGS = 8

const REASON = textParameter('修改已有条目时必填：为什么要改，一句话，作者审阅时会看到。')
const matchParameter = (target: string) =>
  textParameter(`修改已有条目时填写：${target}，须与项目中完全一致。新增时留空。`)
const REPLACES = '修改时只传要改的字段；传入的字段会整体替换原值，所以要写出保留部分在内的完整内容。'

/** What an update says: its reason, and at least one of the fields. */
function changeOf<Fields extends Record<string, string | string[]>>(
  subject: string,
  args: UnknownRecord,
  fields: Fields,
) {
  const reason = scalarText(args.reason)
  if (!reason) throw new Error(`更新${subject}需要提供 reason`)
  const changed = withoutEmptyFields(fields)
  if (Object.keys(changed).length === 0) {
    const names = Object.keys(fields).join(' / ').replace('wordTarget', 'word_target')
    throw new Error(`更新${subject}需至少提供 ${names} 之一`)
  }
  return { reason, ...changed }
}

export function createSettingProposalTools(draft: SettingProposalDraft): AgentTool[] {
  function record<Item>(list: Item[], cap: number, item: Item, label: string): string {
    if (Object.values(draft).flat().length >= MAX_ITEMS) {
      throw new Error(`已达本次提案上限 ${MAX_ITEMS} 条。请整合后再提，或直接给出最终回复收尾。`)
    }
    if (list.length >= cap) throw new Error(`该类提案本次已达上限 ${cap} 条。请精简后再提。`)
    list.push(item)
    return `已记录提案：${label}。作者审阅确认后才会写入项目。`
  }

  const constraint = defineTool({
    name: 'propose_constraint',
    description:
      '提议新增或修改一条项目约束：今后所有写作都必须遵守的规则或禁区，如“主角三十章前不得暴露身份”。一条约束只讲一件事；修改时用它现在的标题，写出完整的新规则。世界里的客观事实请用 propose_worldview。只记录提案，不会写入项目。',
    properties: {
      title: textParameter('简短的标题，一眼看出约束什么。'),
      content: textParameter('规则本身：必须怎样或不得怎样，到何时为止，有无例外。'),
      scope: textParameter('适用范围，如某个角色、某一卷；全书适用时留空。'),
      weight: {
        ...textParameter('core 不可违背（默认），important 尽量遵守，supporting 仅供参考。'),
        enum: CONSTRAINT_WEIGHTS,
      },
      locked: { type: 'boolean', description: '是否锁定，默认锁定；作者说“暂定”时传 false。' },
      reason: textParameter('这条约束的来由。'),
      keywords: textListParameter('用于检索的关键词，如涉及的人名、地名。'),
    },
    required: ['title', 'content'],
    run(args) {
      const item = {
        ...readConstraintCreate(args),
        title: requiredText(args, 'title'),
        content: requiredText(args, 'content').slice(0, MAX_CONTENT_LENGTH),
      }
      return record(draft.constraintCreates, CAPS.constraint, item, `约束「${item.title}」`)
    },
  })

  const worldview = defineTool({
    name: 'propose_worldview',
    description: `提议新增或修改一条世界观设定（地理、法则、力量体系、历史、物种等），一个主题一条。新增需要 type、title、content。${REPLACES}只记录提案，不会写入项目。`,
    properties: {
      match_title: matchParameter('该条设定现在的标题'),
      type: textParameter('分类，如 地理、法则、物种、势力、历史；优先沿用项目已有的分类。'),
      title: textParameter('设定的标题。'),
      content: textParameter('设定正文。保留作者给出的名称、数字、代价和限制。'),
      reason: REASON,
    },
    run(args) {
      const matchTitle = scalarText(args.match_title)
      const fields = {
        ...textFields(args, 'type', 'title'),
        content: scalarText(args.content, MAX_CONTENT_LENGTH),
      }
      if (matchTitle) {
        const item = { matchTitle, ...changeOf('世界观', args, fields) }
        return record(draft.worldviewUpdates, CAPS.worldview, item, `更新世界观「${matchTitle}」`)
      }
      if (!Object.values(fields).every(Boolean)) throw new Error('新增世界观需要 type、title、content 三者齐全')
      return record(draft.worldviewCreates, CAPS.worldview, fields, `新增世界观「${fields.title}」`)
    },
  })

  const character = defineTool({
    name: 'propose_character',
    description: `提议新增或修改一张角色卡，一人一条；别名和化名属于同一个人，不要另建。新增需要 name、description。${REPLACES}只记录提案，不会写入项目。`,
    properties: {
      match_name: matchParameter('该角色现在的姓名'),
      name: textParameter('姓名；修改时只在改名时填写。'),
      role: textParameter('在故事里的位置，如 女主、反派、导师。'),
      description: textParameter('人设：身份、欲望、弱点、秘密、与主线的关系。'),
      tags: textListParameter('至多 8 个短标签。'),
      form: { ...textParameter(FORM_RULE), enum: CHARACTER_FORMS },
      reason: REASON,
    },
    run(args) {
      const matchName = scalarText(args.match_name)
      const fields = {
        ...textFields(args, 'name', 'role'),
        description: scalarText(args.description, MAX_CONTENT_LENGTH),
        tags: tagsWithForm(readTags(args.tags, MAX_TAGS), args.form),
      }
      if (matchName) {
        const item = { matchName, ...changeOf('角色', args, fields) }
        return record(draft.characterUpdates, CAPS.character, item, `更新角色「${matchName}」`)
      }
      if (!fields.name || !fields.description) throw new Error('新增角色需要 name 和 description')
      return record(draft.characterCreates, CAPS.character, fields, `新增角色「${fields.name}」`)
    },
  })

  const characterDelete = defineTool({
    name: 'propose_character_delete',
    description:
      '提议删除一张角色卡。只在作者明确要求删除或合并重复角色时使用；角色在剧情里死亡或退场，应修改人设而不是删除。只记录提案，不会写入项目。',
    properties: {
      match_name: textParameter('要删除的角色现在的姓名，须与项目中完全一致。'),
      reason: textParameter('删除的理由，以及会牵动哪些关系或情节。'),
    },
    required: ['match_name', 'reason'],
    run(args) {
      const item = { matchName: scalarText(args.match_name), reason: scalarText(args.reason, MAX_CONTENT_LENGTH) }
      if (!item.matchName) throw new Error('删除角色需要提供 match_name')
      if (!item.reason) throw new Error('删除角色需要提供 reason')
      return record(draft.characterDeletes, CAPS.character, item, `删除角色「${item.matchName}」`)
    },
  })

  const outline = defineTool({
    name: 'propose_outline',
    description: `提议新增或修改一个大纲节点（短剧为一集的集纲，标题写作“第N集：标题”），按剧情顺序逐条提交。新增需要 title、summary。${REPLACES}只记录提案，不会写入项目。`,
    properties: {
      match_title: matchParameter('该节点现在的标题'),
      title: textParameter('节点标题。'),
      volume: textParameter(
        '节点所属分卷（短剧为分组）的标题或序号，如“第31卷”；项目里还没有的写全名，如“第二卷：归航”，会随节点一起新建。新增时，作者没有指明就留空：有编号的节点接在前一章之后，其余的放进他正在写的那一卷。修改时，只在几卷有同名节点（如“尾声”）时填写，用来指明是哪一个。',
      ),
      word_target: textParameter('预计字数，如 3000。'),
      conflict: textParameter('核心冲突：谁想要什么，被什么挡住。'),
      summary: textParameter('剧情：起因、转折、结果，以及留给下一节点的悬念。'),
      reason: REASON,
    },
    run(args) {
      const matchTitle = scalarText(args.match_title)
      const fields = {
        title: scalarText(args.title),
        wordTarget: scalarText(args.word_target),
        conflict: scalarText(args.conflict, MAX_CONTENT_LENGTH),
        summary: scalarText(args.summary, MAX_CONTENT_LENGTH),
      }
      const volume = scalarText(args.volume)
      if (matchTitle) {
        const item = { matchTitle, ...changeOf('大纲', args, fields), ...withoutEmptyFields({ matchVolume: volume }) }
        return record(draft.outlineUpdates, CAPS.outline, item, `更新大纲「${matchTitle}」`)
      }
      if (!fields.title || !fields.summary) throw new Error('新增大纲需要 title 和 summary')
      const item = { ...fields, ...withoutEmptyFields({ volume }) }
      return record(draft.outlineCreates, CAPS.outline, item, `新增大纲「${item.title}」`)
    },
  })

  const organization = defineTool({
    name: 'propose_organization',
    description: `提议新增或修改一个组织（宗门、家族、公司、官署、帮派等有成员的群体）。新增需要 name、type、description。${REPLACES}只记录提案，不会写入项目。`,
    properties: {
      match_name: matchParameter('该组织现在的名称'),
      name: textParameter('名称；修改时只在改名时填写。'),
      type: textParameter('类型，如 宗门、家族、公司。'),
      description: textParameter('它要什么、靠什么立足、与谁为敌、内部有什么裂痕。'),
      motto: textParameter('信条或口号；作者没有给出就留空。'),
      reason: REASON,
    },
    run(args) {
      const matchName = scalarText(args.match_name)
      const core = {
        ...textFields(args, 'name', 'type'),
        description: scalarText(args.description, MAX_CONTENT_LENGTH),
      }
      const motto = scalarText(args.motto)
      if (matchName) {
        const item = { matchName, ...changeOf('组织', args, { ...core, motto }) }
        return record(draft.organizationUpdates, CAPS.organization, item, `更新组织「${matchName}」`)
      }
      if (!Object.values(core).every(Boolean)) throw new Error('新增组织需要 name、type 和 description')
      const item = { ...core, ...withoutEmptyFields({ motto }) }
      return record(draft.organizationCreates, CAPS.organization, item, `新增组织「${core.name}」`)
    },
  })

  return [constraint, worldview, character, characterDelete, outline, organization]
}

export const settingProposalToolGroup: AgentToolGroup = {
  id: 'setting-proposal',
  createTools({ settingProposal, request: { context } }) {
    const draft = createEmptySettingProposalDraft()
    return createSettingProposalTools(draft).map((tool) => ({
      ...tool,
      async handler(args, run) {
        const answer = await tool.handler(args, run)
        Object.assign(settingProposal, withOrigin(draft, asText(context.assistantReplyId), context))
        return answer
      },
    }))
  },
}

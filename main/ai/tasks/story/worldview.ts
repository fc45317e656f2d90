import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { askInForm, blocks, JSON_ONLY, lines, optionalBlock, requirements } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { WorldviewDraft } from '@shared/ai/tasks/story'
import { resolveProjectKindLabel } from '@shared/projects/options'
import { asRecord } from '@shared/values'
import { WORLDVIEW_TYPES } from '@shared/workspace/story-kinds'
import { formatOrganizations } from '../prompt/cast'
import { writingStyleForNotes } from '../prompt/references'
import { factBlocks, formBlock, givenTexts, jsonListField, storyBlocks, titleAndGenre } from './material'

export const EMPTY_WORLDVIEW: WorldviewDraft = { type: '', title: '', content: '' }
export const WORLDVIEW_TYPE_RULE = `type 只能是 ${WORLDVIEW_TYPES.join(' / ')} 之一`

const CONTENT_CRAFT =
  '先说它是什么、怎样运转，再说它的限制或代价，最后落到它会逼谁做出什么选择；给出能写进场景的具体细节，不要“神秘”“强大”之类的空话'

const WORLDVIEW_REPLY = {
  outputType: 'json',
  defaultCapabilities: ['settings', 'worldview', 'writing-style'],
  normalize: (reply: string) => givenTexts(extractJsonObject(reply), 'type', 'title', 'content'),
  texts: textsUnder('content'),
} as const

export const worldviewEntryHandler: AiTaskHandler<'worldview-entry'> = {
  ...WORLDVIEW_REPLY,
  name: 'worldview-entry',
  buildPrompt(input) {
    const { context } = input
    return askInForm(input, EMPTY_WORLDVIEW, {
      system: `你是${resolveProjectKindLabel(context.projectKind)}世界观设定助手，写出的每条设定都要能生出情节。${JSON_ONLY}字段必须包含 type、title、content。`,
      user: blocks(
        `请根据以下上下文，为当前${resolveProjectKindLabel(context.projectKind)}项目新增一条世界观词条。`,
        titleAndGenre(context),
        storyBlocks(context),
        optionalBlock('已有组织', formatOrganizations(context.organizations)),
        factBlocks(context),
        requirements(
          '必须是新的词条：不与已有词条重复，也不是换个名字再说一遍；优先补上已有设定还没有回答的问题。',
          `${WORLDVIEW_TYPE_RULE}。`,
          'title 简短，像故事里的人会叫出口的名字，不超过 12 字。',
          `content 使用中文，80 到 180 字：${CONTENT_CRAFT}。`,
          writingStyleForNotes(context),
        ),
      ),
    })
  },
  validate: ({ content }) => content !== undefined,
  describeValidationErrors: () => ['content 缺失'],
}

export const worldviewEnhanceHandler: AiTaskHandler<'worldview-enhance'> = {
  ...WORLDVIEW_REPLY,
  name: 'worldview-enhance',
  buildPrompt(input) {
    const { context } = input
    const { type, title, content } = asRecord(context.currentForm)
    return askInForm(input, EMPTY_WORLDVIEW, {
      system: `你是${resolveProjectKindLabel(context.projectKind)}世界观设定补充助手。作者正在编辑一条世界观词条：空着的字段由你补全，已填写的字段在保留作者原意的前提下扩写。${JSON_ONLY}`,
      user: blocks(
        formBlock([
          ['词条分类', type],
          ['词条标题', title],
          ['词条内容', content],
        ]),
        lines(titleAndGenre(context), jsonListField('已有角色', context.characterNames)),
        storyBlocks(context),
        optionalBlock('已有组织', formatOrganizations(context.organizations)),
        factBlocks(context),
        requirements(
          `${WORLDVIEW_TYPE_RULE}；表单已有分类时保持不变。`,
          'title 简短明确；表单已有标题时至多稍作润色。',
          `content 80 到 180 字，写清这条设定的核心规则和它在故事里的作用：${CONTENT_CRAFT}。已有内容时在原文上扩写，作者写下的名字、数目和规则一个都不改。`,
          '不要重复已有的词条。',
          writingStyleForNotes(context),
        ),
      ),
    })
  },
  validate: ({ title, content }) => Boolean(title || content),
  describeValidationErrors: () => ['title 缺失', 'content 缺失'],
}

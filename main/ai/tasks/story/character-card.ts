import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, bullets, JSON_ONLY, lines, requirements, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { readTags } from '@shared/ai/reply-values'
import { FORM_CHOICES, FORM_RULE, tagsWithForm } from '@shared/characters/asked-form'
import { writingStyleForNotes } from '../prompt/references'
import { castTieBlocks, constraintsBlock, jsonListField, titleAndGenre } from './material'

const MAX_TAGS = 4
const TEMPLATE = { name: '...', role: '...', description: '...', tags: ['...', '...'], form: FORM_CHOICES }

export const characterCardHandler: AiTaskHandler<'character-card'> = {
  name: 'character-card',
  outputType: 'json',
  defaultCapabilities: ['settings', 'characters', 'relations', 'worldview', 'writing-style'],
  buildPrompt(input) {
    const { context } = input
    return withPreamble(input, {
      system: lines(
        '你是小说角色设定助手，任务是从零创造一个新角色。重要约束：',
        bullets([
          '直接返回填好的 JSON，不要向用户提问。',
          '上下文很少时，依据题材大胆创作。',
          '禁止返回“未定义”“待补充”“无法生成”“信息不足”之类的占位内容。',
          'description 里不得出现“无法生成”“信息不足”“缺少”等推托的话。',
          JSON_ONLY,
        ]),
      ),
      user: blocks(
        '请为当前小说项目创造一个新角色。',
        lines(
          titleAndGenre(context),
          jsonListField('已有角色', context.characterNames),
          jsonListField('世界观关键词', context.worldviewTitles),
        ),
        castTieBlocks(context),
        constraintsBlock(context),
        requirements(
          'name 不得与已有角色重名，读音也不要相近。',
          'role 用一个短语写出角色的定位。',
          '角色要嵌进已有的关系网或组织，与某个人有利害牵连，不要孤立存在。',
          'description 使用中文，80 到 160 字，按“核心定位 + 反差细节 + 动机逻辑”组织。',
          `tags 是 2 到 ${MAX_TAGS} 个简短标签。`,
          FORM_RULE,
          writingStyleForNotes(context),
        ),
        `返回格式（所有值必须填入实质内容，不得为空或占位）：${JSON.stringify(TEMPLATE)}`,
      ),
      form: TEMPLATE,
    })
  },
  normalize(reply) {
    const { name, role, description, tags, form } = extractJsonObject(reply)
    return {
      name: textOf(name),
      role: textOf(role),
      description: textOf(description),
      tags: tagsWithForm(readTags(tags, MAX_TAGS), form),
    }
  },
  texts: textsUnder('description'),
  validate: ({ name, description }) => name !== '' && description !== '',
  describeValidationErrors: (card) =>
    (['name', 'description'] as const).filter((key) => !card[key]).map((key) => `${key} 缺失`),
}

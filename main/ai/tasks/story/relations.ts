// Organizations, relationships and memberships: a new one from an empty form, or suggestions for a filled one.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { askInForm, block, blocks, field, JSON_ONLY, lines, requirements, textOf } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { RelationDraft, RelationMode } from '@shared/ai/tasks/story'
import type { AiTaskContext } from '@shared/ai/types'
import { resolveProjectKindLabel } from '@shared/projects/options'
import { asRecord, choice, clamp, type UnknownRecord } from '@shared/values'
import { formatCharacters } from '../prompt/cast'
import { writingStyleForNotes } from '../prompt/references'
import { castTieBlocks, factBlocks, formBlock, jsonListField, storyBlocks, titleAndGenre } from './material'

type Context = AiTaskContext<'relation-enhance'>
type TextKey = Exclude<keyof RelationDraft, 'intensity'>

interface Mode {
  task: string
  /** The form's fields with their labels. */
  labels: [keyof RelationDraft, string][]
  subject(context: Context): string
  rules: string[]
  template: RelationDraft
}

const MIDDLE_INTENSITY = 50

const party = (label: string, name: unknown, description: unknown) =>
  lines(field(label, name, '未指定'), field(`${label}简介`, description, '暂无'))

const MODES: Record<RelationMode, Mode> = {
  organization: {
    task: '请写出或补全这个组织。组织是一群人为了同一样东西结成的：先想清它靠什么活着、最怕失去什么，再动笔。',
    labels: [
      ['name', '组织名称'],
      ['type', '组织类型'],
      ['description', '组织说明'],
      ['motto', '口号/精神标识'],
    ],
    subject: ({ characterNames, worldviewTitles }) =>
      lines(jsonListField('已有角色', characterNames), jsonListField('世界观关键词', worldviewTitles)),
    rules: [
      'name 合乎题材与时代，好记，不与其他组织重名。',
      'type 用 2 到 6 个字说明性质，如宗门、商会、家族、调查机构。',
      'description 80 到 160 字：它手里握着什么，眼下想得到什么，会因此挡住哪个已有角色或组织的路，内部又有哪道裂缝。',
      'motto 不超过 16 字，是成员真会挂在嘴边的话，听得出它的行事方式。',
    ],
    template: { name: '', type: '', description: '', motto: '' },
  },
  relationship: {
    task: '请写出或补全这两个人的关系。关系从两人各自想要的东西里长出来，而不是从身份标签里：先从简介中找出甲想要什么、乙想要什么，再看这两个愿望在哪件事上互相需要、又在哪件事上不能两全。',
    labels: [
      ['type', '关系类型'],
      ['description', '关系描述'],
      ['intensity', '关系强度'],
    ],
    subject: (context) =>
      lines(
        party('角色甲', context.fromCharacterName, context.fromCharacterDescription),
        party('角色乙', context.toCharacterName, context.toCharacterDescription),
      ),
    rules: [
      'type 用 2 到 8 个字点出关系的实质，如“互握把柄的盟友”“欠着命的对手”；不要因为一男一女就写成恋人，也不要因为一正一邪就写成宿敌。',
      'description 60 到 140 字，用两人的名字来写：把他们拴在一起的那件具体的事，各自想从对方那里得到什么，谁瞒着或亏欠着什么，以及发生什么会让关系翻转。两人对这段关系的看法不应相同。',
      'intensity 是 1 到 100 的整数，量的是张力而不是好感：30 以下偶有交集，50 左右互有牵制，70 以上足以左右对方的重大选择，90 以上关乎生死或毕生所求。按你写出的关系来定，不要照抄示例里的数。',
      '两人之间已有别的关系时，写出不同的一面，并且不与它矛盾。',
    ],
    template: { type: '', description: '', intensity: MIDDLE_INTENSITY },
  },
  membership: {
    task: '请写出或补全这个角色在这个组织里的归属。归属是一笔交换：先想清此人想从组织得到什么，组织又要此人付出什么。',
    labels: [
      ['role', '组织身份'],
      ['notes', '归属备注'],
    ],
    subject: (context) =>
      lines(
        party('角色', context.characterName, context.characterDescription),
        party('组织', context.organizationName, context.organizationDescription),
      ),
    rules: [
      'role 是组织里真会使用的职位或名分，2 到 10 个字，与角色的年龄、本事相称，不占用已有成员独有的位置。',
      'notes 40 到 120 字：因何加入，实际掌管或经手什么，受谁节制，以及个人的愿望与组织的利益在哪件事上会起冲突。',
    ],
    template: { role: '', notes: '' },
  },
}

/** Models also answer with the labels of the form. The first key that is present counts. */
const SOURCE_KEYS: [TextKey, ...string[]][] = [
  ['name', '组织名称'],
  ['type', '组织类型'],
  ['description', '组织说明'],
  ['motto', '口号/精神标识'],
  ['role', '角色身份', '组织身份'],
  ['notes', '归属备注', '关系描述'],
]

const modeOf = ({ mode }: Context): Mode => MODES[choice(mode, ['relationship', 'membership'], 'organization')]

function readDraft(reply: UnknownRecord, { mode }: Context): RelationDraft {
  const firstOf = (...keys: string[]) => keys.map((key) => reply[key] ?? undefined).find((value) => value !== undefined)
  const draft: RelationDraft = {}
  for (const keys of SOURCE_KEYS) {
    const value = firstOf(...keys)
    if (value !== undefined) draft[keys[0]] = textOf(value)
  }
  const intensity = firstOf('intensity', '关系强度')
  if (intensity !== undefined) draft.intensity = clamp(Number(intensity) || MIDDLE_INTENSITY, 0, 100)
  if (!draft.type && textOf(reply.关系类型)) draft.type = textOf(reply.关系类型)
  // In a relationship's form this is the label of the description.
  if (mode === 'relationship' && !draft.description && textOf(reply.关系描述))
    draft.description = textOf(reply.关系描述)
  return draft
}

export const relationEnhanceHandler: AiTaskHandler<'relation-enhance'> = {
  name: 'relation-enhance',
  outputType: 'json',
  defaultCapabilities: ['settings', 'characters', 'relations', 'writing-style'],
  buildPrompt(input) {
    const { context } = input
    const { task, labels, subject, rules, template } = modeOf(context)
    const form = asRecord(context.currentForm)
    return askInForm(input, template, {
      system: `你是${resolveProjectKindLabel(context.projectKind)}人物关系与势力的设定助手，写下的每一条都要能变成一场戏。${JSON_ONLY}键名使用返回格式里的英文字段名。`,
      user: blocks(
        task,
        subject(context),
        formBlock(
          labels.map(([key, label]) => [label, form[key]]),
          '（待生成）',
        ),
        titleAndGenre(context),
        block('相关角色', formatCharacters(context.characters)),
        castTieBlocks(context),
        // The titles stand above.
        storyBlocks({ ...context, worldviewTitles: [] }),
        factBlocks(context),
        requirements(
          '表单里已有的内容是作者的意图：名称和事实不改，只把含糊的地方写具体；待生成的字段填入实质内容，资料少就依据题材创作，不写“待补充”。',
          ...rules,
          writingStyleForNotes(context),
          '用陈述句写清事实和利害，不写成正在发生的场景。',
        ),
      ),
    })
  },
  normalize: (reply, { context }) => readDraft(extractJsonObject(reply), context),
  texts: textsUnder('description', 'notes'),
  validate: () => true,
  validateWithInput: (draft, { context }) =>
    modeOf(context).labels.some(([key]) => draft[key] !== undefined && draft[key] !== ''),
  describeValidationErrorsWithInput: (_draft, { context }) => modeOf(context).labels.map(([key]) => `${key} 缺失`),
}

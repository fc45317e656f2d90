// The three circles of the spiral. Each is told what the earlier ones have settled.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  bullets,
  field,
  JSON_ONLY,
  lines,
  numbered,
  requirements,
  textOf,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { EMPTY_VALIDATE } from '@shared/ai/spiral'
import { asRecord, isRecord, recordList, scalarTextList, type UnknownRecord } from '@shared/values'
import { writingStyleForNotes } from '../prompt/references'
import { formatWorldviewEntries } from '../prompt/story'
import { EMPTY_WORLDVIEW, WORLDVIEW_TYPE_RULE } from '../story/worldview'
import { projectBrief } from './brief'
import { blank, emptyLists, readEntries, readTexts } from './records'

const UNSET = '待设定'
const PROTAGONIST = { name: '主角', coreDesire: UNSET, coreFlaw: UNSET, innerConflict: UNSET }
const MAIN_ARC = { premise: UNSET, centralQuestion: UNSET, endingDirection: UNSET }
const WORLD_RULE = { type: '法则', title: '世界规则', content: 'AI 未返回有效内容' }
const SUPPORTING = { name: '配角', role: UNSET, relationToProtagonist: UNSET, motivation: UNSET }
const BEAT = { title: '剧情节拍', conflict: UNSET, characterDriven: UNSET, summary: UNSET, wordTarget: '预估 3000字' }
const ADJUSTMENT = { field: '', before: '', after: '' }

function coreLines(seed: UnknownRecord): string {
  const { name, coreDesire, coreFlaw, innerConflict } = asRecord(seed.protagonist)
  const { premise, centralQuestion, endingDirection } = asRecord(seed.mainArc)
  return lines(
    field('主角', name),
    field('核心欲望', coreDesire),
    field('核心缺陷', coreFlaw),
    field('内在矛盾', innerConflict),
    field('故事前提', premise),
    field('核心问题', centralQuestion),
    field('结局方向', endingDirection),
  )
}

function seedToExpand(seed: unknown): string {
  if (!isRecord(seed)) return '（无第一圈结果）'
  const rules = recordList(seed.worldRules).map(({ type, title, content }) =>
    field(`${textOf(title)}（${textOf(type)}）`, content),
  )
  return lines(coreLines(seed), '已有世界规则：', ...rules)
}

function seedToValidate(seed: unknown): string {
  return isRecord(seed) ? lines(coreLines(seed), '世界规则：', formatWorldviewEntries(seed.worldRules)) : '（无）'
}

function expansionToValidate(expansion: unknown): string {
  if (!isRecord(expansion)) return '（无）'
  const cast = recordList(expansion.supportingCharacters).map(
    ({ name, role, motivation }) => `${textOf(name)}（${textOf(role)}）- 动机：${textOf(motivation)}`,
  )
  const beats = recordList(expansion.outlineBeats).map(
    ({ title, conflict, characterDriven }) =>
      `${textOf(title)} - 冲突：${textOf(conflict)} - 驱动：${textOf(characterDriven)}`,
  )
  return lines(
    '配角：',
    ...cast,
    '大纲节拍：',
    numbered(...beats),
    '补充设定：',
    formatWorldviewEntries(expansion.expandedWorldview),
  )
}

/** A check that the reply leaves out has found nothing. */
const passes = (section: unknown, flag: string) => !isRecord(section) || Boolean(section[flag])
const findings = (section: unknown, list: string) => scalarTextList(asRecord(section)[list])

const SEED_FORM = { protagonist: blank(PROTAGONIST), mainArc: blank(MAIN_ARC), worldRules: [EMPTY_WORLDVIEW] }

export const spiralSeedHandler: AiTaskHandler<'spiral-seed'> = {
  name: 'spiral-seed',
  outputType: 'json',
  defaultCapabilities: ['settings', 'worldview', 'writing-style'],
  buildPrompt: (input) =>
    askInForm(input, SEED_FORM, {
      system: `你是小说项目的核心设计师，任务是从简介中提炼主角的核心矛盾、主线的方向和最少量的世界规则。${JSON_ONLY}`,
      user: blocks(
        '请为下面这个小说项目设计核心骨架。',
        projectBrief(
          input.context,
          '骨架阶段只允许抽象借鉴桥段功能、冲突组织、支线结构、反转铺垫和爽点承诺',
          input.knowledgeBlock,
        ),
        requirements(
          'protagonist 包含 name（姓名）、coreDesire（核心欲望）、coreFlaw（核心缺陷）、innerConflict（内在矛盾）。',
          'mainArc 包含 premise（一句话前提）、centralQuestion（读者追到最后想知道的那个问题）、endingDirection（只给方向，不写死结局）。',
          `worldRules 包含 2 到 3 条规则，每条都有 type、title、content；${WORLDVIEW_TYPE_RULE}。`,
          '核心欲望要具体到看得出成败，并足以驱动整个故事。',
          '核心缺陷必须与欲望相抵触：越想得到，越会被它绊倒。',
          '世界规则只写服务于主角矛盾和主线冲突的那几条。',
          '桥段池的来源要抽象成本项目自己的情节承诺和冲突功能，不得照搬。',
          '注入了知识来源时，主文风规则体现在 mainArc.premise 的措辞倾向里，桥段池功能体现在 centralQuestion 和 endingDirection 的冲突承诺里。',
          writingStyleForNotes(input.context),
        ),
      ),
    }),
  normalize(reply) {
    const { protagonist, mainArc, worldRules } = extractJsonObject(reply)
    return {
      protagonist: readTexts(protagonist, PROTAGONIST),
      mainArc: readTexts(mainArc, MAIN_ARC),
      worldRules: readEntries(worldRules, WORLD_RULE, 3),
    }
  },
  texts: textsUnder('coreDesire', 'premise', 'content'),
  validate: ({ worldRules }) => worldRules.length > 0,
  describeValidationErrors: ({ worldRules }) => emptyLists({ worldRules }),
}

const EXPAND_FORM = {
  supportingCharacters: [blank(SUPPORTING)],
  outlineBeats: [blank(BEAT)],
  expandedWorldview: [EMPTY_WORLDVIEW],
}

export const spiralExpandHandler: AiTaskHandler<'spiral-expand'> = {
  name: 'spiral-expand',
  outputType: 'json',
  defaultCapabilities: ['settings', 'worldview', 'characters', 'outline', 'writing-style'],
  buildPrompt: (input) =>
    askInForm(input, EXPAND_FORM, {
      system: `你是小说项目的展开设计师，从已经确定的骨架（主角矛盾、主线、世界规则）出发，设计配角、大纲节拍和补充设定。${JSON_ONLY}`,
      user: blocks(
        projectBrief(
          input.context,
          '允许抽象借鉴支线组织、关系变化、信息差、反转铺垫、爽点释放和章尾钩子，但必须改造成本项目自己的角色、设定和事件',
          input.knowledgeBlock,
        ),
        lines('【第一圈已确定的核心骨架】', seedToExpand(input.context.spiralSeedResult)),
        block(
          '请在骨架之上展开',
          numbered(
            'supportingCharacters：2 到 3 个配角，包含 name、role（一个短语）、relationToProtagonist（与主角的关系和冲突点）、motivation（属于自己的动机）。',
            'outlineBeats：3 到 5 个节拍，包含 title、conflict、characterDriven（由谁的什么选择推动）、summary、wordTarget（写成“预估 xxxx字”）。',
            'expandedWorldview：1 到 2 条补充设定，服务于配角的动机或节拍里的冲突。',
          ),
        ),
        block(
          '关键原则',
          bullets([
            '配角有独立的动机：即使没有主角，他们也有自己要做的事。',
            '节拍由人物的选择推动，而不是由从天而降的事件推动。',
            '配角的动机要撞上主角的欲望和缺陷。',
            '节拍之间是因果递进：后一个是前一个的后果。',
            '桥段池的功能要转译成本项目自己的节拍。',
            '注入的主文风和桥段池功能，要在节拍里看得出来。',
            writingStyleForNotes(input.context),
          ]),
        ),
      ),
    }),
  normalize(reply) {
    const { supportingCharacters, outlineBeats, expandedWorldview } = extractJsonObject(reply)
    return {
      supportingCharacters: readEntries(supportingCharacters, SUPPORTING, 3),
      outlineBeats: readEntries(outlineBeats, BEAT, 5),
      expandedWorldview: readEntries(expandedWorldview, { ...WORLD_RULE, title: '补充设定' }, 2),
    }
  },
  texts: textsUnder('relationToProtagonist', 'motivation', 'characterDriven', 'conflict', 'summary', 'content'),
  validate: ({ supportingCharacters, outlineBeats }) => supportingCharacters.length > 0 && outlineBeats.length > 0,
  describeValidationErrors: ({ supportingCharacters, outlineBeats }) =>
    emptyLists({ supportingCharacters, outlineBeats }),
}

export const spiralValidateHandler: AiTaskHandler<'spiral-validate'> = {
  name: 'spiral-validate',
  outputType: 'json',
  defaultCapabilities: ['settings', 'worldview', 'characters', 'outline'],
  buildPrompt: (input) =>
    askInForm(input, EMPTY_VALIDATE, {
      system: `你是小说设计的一致性专家，把人物弧线、情节因果链和设定放在一起互相核对，找出缺口并提出修补。${JSON_ONLY}`,
      user: blocks(
        '请校验下面这份设计的内在一致性。',
        input.knowledgeBlock && lines('【实际注入的知识来源】', input.knowledgeBlock),
        lines('【核心骨架】', seedToValidate(input.context.spiralSeedResult)),
        lines('【展开内容】', expansionToValidate(input.context.spiralExpandResult)),
        block(
          '校验维度',
          numbered(
            'arcValidation：欲望、缺陷、矛盾和成长能否闭合成环？配角的动机能否持续施压？',
            'plotCausalChain：节拍之间是否因果递进？是由选择推动，还是靠巧合？',
            'settingConsistency：规则是否与情节的需要相抵触？有没有情节需要却还缺少的设定？',
            'referenceConsistency：并入以上三项；主文风、桥段池或项目硬约束落实不足的地方，写进 patches。',
            'patches：characterAdjustments（name、field、before、after）、outlineAdjustments（title、field、before、after）和 worldviewAdditions（type、title、content）。',
          ),
        ),
        block(
          '原则',
          bullets([
            '只报告真实存在的问题。',
            '只为真实的缺口写修补，没有就返回空列表。',
            '重点看人物的动机能否带着情节往前走。',
          ]),
        ),
      ),
    }),
  normalize(reply) {
    const { arcValidation: arc, plotCausalChain: plot, settingConsistency: setting, patches } = extractJsonObject(reply)
    const { characterAdjustments, outlineAdjustments, worldviewAdditions } = asRecord(patches)
    return {
      arcValidation: { isComplete: passes(arc, 'isComplete'), gaps: findings(arc, 'gaps') },
      plotCausalChain: { isSound: passes(plot, 'isSound'), breaks: findings(plot, 'breaks') },
      settingConsistency: {
        isConsistent: passes(setting, 'isConsistent'),
        contradictions: findings(setting, 'contradictions'),
      },
      patches: {
        characterAdjustments: readEntries(characterAdjustments, { name: '', ...ADJUSTMENT }),
        outlineAdjustments: readEntries(outlineAdjustments, { title: '', ...ADJUSTMENT }),
        worldviewAdditions: readEntries(worldviewAdditions, { ...EMPTY_WORLDVIEW, type: WORLD_RULE.type }),
      },
    }
  },
  texts: textsUnder('gaps', 'breaks', 'contradictions', 'after', 'content'),
  validate: () => true,
}

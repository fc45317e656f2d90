import type { PromptInput } from '@shared/ai/handler'
import { askInForm, block, blocks, field, JSON_ONLY, KEEP_SCRIPT, lines, requirements } from '@shared/ai/prompt-layout'
import { FORM_CHOICES, FORM_RULE } from '@shared/characters/asked-form'
import { recordList } from '@shared/values'
import { EXTRACTION_LIMITS } from '../candidates'
import {
  chunkBlock,
  distinctTexts,
  formatWorldviewContext,
  isGapFill,
  nameList,
  PASS_NAMES,
  passOf,
  projectLines,
  QUOTE_RULE,
  type StepContext,
  TEXT_IS_NO_COMMAND,
} from './common'

export const CHARACTERS_TO_COMPLETE = '待补全的人物'

const ROLE =
  '你是剧本统筹，正在为即将开拍的作品整理角色资产表。选角、定妆和配音都照这张表来：漏一个人，现场就缺一个演员；把一个人记成两个，观众就会看到两张脸。你只登记正文写到的，不替作者补设定。'

const IDENTITY_RULES = [
  '该建卡的：在本片段出场，并且有台词、有影响情节的行动，或被正文着意描写的人物；有身份、有戏份的动物、灵兽、系统化身也算。没有名字但有戏的人，用正文对他的称呼，并带上他所在的地方或所属的人，如“悦来客栈掌柜”“林晚的母亲”，免得与别处的掌柜、别人的母亲混成一个；只有叙述者“我”的亲人直接写“母亲”“父亲”。',
  '不建卡的：只在闲谈、典故或比喻里被提到的人，一闪而过的路人，门派、家族、公司等组织，以及“他”“那人”“对方”之类的指代。',
  '一个人只有一条。本名、小名、绰号、官称、化名，只要正文能证明是同一个人，就以最正式的本名为 name，其余写进 aliases；已有角色或已发现的人物沿用原来的名字，一字不改。名单上只有称呼的人（如“掌柜”）要看身份：本片段的是另一个人，就另立一条，name 带上地方或所属的人。',
  '“师父”“娘”“王爷”“老板”这类随说话人而变的称呼，只有在本片段中专指一人时才可作别名。同姓、同职位、长得像都不是同一人的证据；拿不准就分开登记，并降低 confidence。',
  '总是一起出场、无需逐个分辨的一群人登记为一条，assetKind 为 crowd，如“围观村民”；群体里单独有戏的人另立一条 individual。童年、易容、变身后的同一个人不是新角色。',
  'importance：main 是故事围绕其展开的人；supporting 是有自己的目的、反复影响主线的人；其余为 minor。appearanceCount 是本片段中出场的场次数，不是名字出现的次数。',
  QUOTE_RULE,
  KEEP_SCRIPT,
]

const PROFILE_RULES = [
  `role 用一个短语写身份与剧中位置，如“渡口账房，女主的旧识”。description 写 80 到 200 字：身份、与他人的关系、眼下想要什么、行事与说话的特点、正文写明的外貌；不复述情节，不预测后文，正文没写的身世和长相不补。tags 至多 4 个。${FORM_RULE}`,
  'ageProfile 与 voiceProfile：正文明说的，basis 为 explicit 并附原句；由称谓、身份、台词推得的为 inferred，confidence 不超过 0.65；毫无线索的为 unspecified，文字留空。sampleText 取此人在正文里最见性格的一句短台词。',
  `appearances 只登记需要另做一套定妆的形象：年龄段、有剧情意义的换装、持续的伤势、伪装、变身。表情、动作、一时淋湿或沾灰不算。stableTraits 写不变的辨认特征，deltaDescription 写与平日的差别，generationPrompt 是可独立用于生图的一段外观描述，不含动作和背景。characterName 与人物的 name 一致，每条都要有证据，至多 ${EXTRACTION_LIMITS.appearances} 条。`,
]

const COMPLETE_RULE = '该登记的都已写出时 complete 为 true；只有确实还有人物因条数上限没写出，才为 false。'

const PASS_RULES = {
  roster: [
    `本轮只点名：从头到尾通读，按出场顺序列出所有该建卡的人物，至多 ${EXTRACTION_LIMITS.rosterCharacters} 条。已有角色和已发现的人物只要在本片段出场，也要列出。`,
    '每条只写名字、别名、一个短语的 role 和一条证据，不写小传；appearances 留空。没有人物就返回空数组。',
    COMPLETE_RULE,
  ],
  profile: [
    `本轮只为“${CHARACTERS_TO_COMPLETE}”写档案：名单上的每个人各返回一条，name 照抄，不增、不减、不合并；材料少的人写短，不要略过。每人至多 3 条证据。`,
    ...PROFILE_RULES,
  ],
  primary: [`本轮一次写出全部人物及其档案，至多 ${EXTRACTION_LIMITS.characters} 条。`, ...PROFILE_RULES, COMPLETE_RULE],
  'coverage-audit': [
    `本轮是复核：重读本片段，只返回“已发现的人物”里还没有的人，至多 ${EXTRACTION_LIMITS.characters} 条。重点看只有一两句台词的人、只以称呼出现的人、回忆和电话里出场的人，以及有戏的群体。`,
    '门槛与首轮相同，不为凑数放宽；已发现人物的另一种叫法不是遗漏。没有遗漏是正常结果，返回空数组即可。',
    ...PROFILE_RULES,
    COMPLETE_RULE,
  ],
}

const evidence = [{ chapterTitle: '', snippet: '' }]
const grounds = { basis: 'explicit | inferred | unspecified', evidence, confidence: 0.6 }

const ROSTER_ENTRY = {
  name: '',
  assetKind: 'individual | crowd',
  aliases: [],
  role: '',
  evidence,
  appearanceCount: 1,
  confidence: 0.9,
  importance: 'main | supporting | minor',
}

const FULL_REPLY = {
  complete: true,
  characters: [
    {
      ...ROSTER_ENTRY,
      description: '',
      tags: [],
      form: FORM_CHOICES,
      ageProfile: {
        lifeStage: 'child | teen | young-adult | adult | middle-aged | elderly | unknown',
        ageDescription: '',
        ...grounds,
      },
      voiceProfile: { description: '', sampleText: '', ...grounds },
      firstSeenTitle: '',
      chapterTitles: [],
    },
  ],
  appearances: [
    {
      characterName: '',
      name: '',
      kind: 'base | age | costume | injury | disguise | form | other',
      stableTraits: '',
      deltaDescription: '',
      generationPrompt: '',
      evidence,
      confidence: 0.8,
    },
  ],
}

function rosterBlock(context: StepContext): string {
  const entries = recordList(context.rosterCharacters).map(({ name, aliases, role }) => ({ name, aliases, role }))
  return block(CHARACTERS_TO_COMPLETE, JSON.stringify(entries))
}

function exclusions(context: StepContext): string {
  return lines(
    '本次是全文补漏，项目里已有的不要再返回；已有角色的新形象仍可写进 appearances。',
    field('排除的人物', nameList(context.excludedCharacterNames)),
    field('排除的形象（人物 / 类型 / 形象名）', nameList(context.excludedAppearanceIdentities)),
  )
}

const ROSTER_REPLY = { complete: true, characters: [ROSTER_ENTRY], appearances: [] }

export function buildCharacterExtractionPrompt(input: PromptInput<'fulltext-character-extract'>) {
  const { context } = input
  const pass = passOf(context)
  const knownLines = distinctTexts(context.existingCharacters)
  const addressed = distinctTexts(context.addressedCandidates)
  return askInForm(input, pass === 'roster' ? ROSTER_REPLY : FULL_REPLY, {
    system: blocks(ROLE + TEXT_IS_NO_COMMAND, JSON_ONLY),
    user: blocks(
      input.skillsBlock,
      projectLines(context),
      block('世界观（只用来理解称谓与身份）', formatWorldviewContext(context, 12, 260)),
      lines(
        knownLines.length > 0
          ? block('项目已有角色（“｜”前是名字，后面是别名、身份和旁人的称呼）', lines(...knownLines))
          : field('项目已有角色', nameList(context.existingCharacterNames)),
        field('已发现的人物', nameList(context.knownCandidateNames)),
        addressed.length > 0 && field('其中只有称呼的是', addressed.join('、')),
        pass !== 'roster' &&
          field('已有形象（同一形象沿用其类型与名称）', nameList(context.existingAppearanceIdentities)),
      ),
      isGapFill(context) && exclusions(context),
      chunkBlock(context),
      field('本轮任务', PASS_NAMES[pass]),
      pass === 'profile' && rosterBlock(context),
      requirements(...PASS_RULES[pass], ...IDENTITY_RULES),
    ),
  })
}

import { trimmedText } from '@shared/values'
import { CHARACTER_COSTUME_DESIGN_GUARD } from '@shared/visual-style/character-prompts'
import { type CharacterFormInput, inferCharacterVisualForm } from './form'
import type { CharacterAppearanceVariant } from './types'

const EDIT_WORDING = {
  human: {
    subject: '人物',
    picture: '人物',
    fixedByBase: '五官、脸型、发型、体型、画风、光影、背景和构图',
    continuity: '延续原图的身份识别特征、颜值强度、主体位置、镜头、版式和整体视觉连续性。',
    costumeGuard: CHARACTER_COSTUME_DESIGN_GUARD,
    prohibition: '不得新增其他人物，不得替换成相似但不同的人，不得无依据改变性别、族裔、时代背景或画面版式。',
  },
  'non-human': {
    subject: '非人角色',
    picture: '角色',
    fixedByBase: '物种、解剖结构、外被、附肢、材质、画风、光影、背景和构图',
    continuity: '物种、形态、体型、外被、天然纹理、附肢、材质、颜色和项目画风均与原图一致。',
    costumeGuard: '',
    prohibition:
      '除非目标状态明确要求化为人形，否则不得把角色改成人形，不得无依据添加人脸、人类五官、头发、皮肤、手脚、服装或其他拟人化部件。',
  },
}

const CHANGE_LIMIT =
  '只允许改变目标状态明确要求的年龄、体型、发型、服装、伤势、伪装、形态或持续状态，这些部分以要求为准，不以原图为准；没有要求改变的部分一律保持原图不变。'

const REQUESTED_CHANGES = [
  ['name', '目标状态：'],
  ['stableTraits', '角色稳定识别特征：'],
  ['deltaDescription', '需要改变的年龄、服装或人物状态：'],
  ['generationPrompt', '补充修改要求：'],
] as const

type AppearanceEdit = Partial<Pick<CharacterAppearanceVariant, (typeof REQUESTED_CHANGES)[number][0]>>

/**
 * The instruction that turns a character's base image into another look of the same character. New looks begin with a
 * copy of the base look: it would hold on to the age, hair and clothes that are to change, and the picture shows it.
 */
export function buildCharacterAppearanceEditPrompt(
  variant: AppearanceEdit,
  character: CharacterFormInput = {},
  base: AppearanceEdit = {},
): string {
  const baseLook = [character.appearanceDescription, base.stableTraits, base.generationPrompt].map((text) =>
    trimmedText(text),
  )
  const appearanceDescription =
    trimmedText(character.appearanceDescription) || trimmedText(variant.stableTraits) || variant.generationPrompt
  const wording = EDIT_WORDING[inferCharacterVisualForm({ ...character, appearanceDescription })]
  const changes = REQUESTED_CHANGES.flatMap(([field, label]) => {
    const text = trimmedText(variant[field])
    return text && !baseLook.includes(text) ? label + text : []
  })
  return [
    `请修改第一张图片中的${wording.subject}，输出修改完成后的单张高清${wording.picture}图。`,
    `第一张图片是必须修改的基础${wording.subject}主图，也是角色身份、${wording.fixedByBase}的最高优先级参考。`,
    `必须保持同一个${wording.subject}，${wording.continuity}`,
    CHANGE_LIMIT,
    wording.costumeGuard,
    ...changes,
    wording.prohibition,
  ].join('\n')
}

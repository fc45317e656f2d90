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

export type AppearanceEdit = Partial<Pick<CharacterAppearanceVariant, (typeof REQUESTED_CHANGES)[number][0]>>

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

/** The prompt compiler greys the background by replacing "纯白色无缝背景", which must stand here exactly once. */
export const NON_HUMAN_CHARACTER_ASSET_SHEET_PROMPT = [
  '资产语义：本图是一个可独立识别的非人角色（怪物、妖兽、灵兽、动物、植物精怪、傀儡或其他非人形态）首次正式登场时的完整基础形象，不是人类设定图，也不是拟人化版本。首次登场时的物种、形态、体型、外被、颜色、天然纹理、附肢、装备或明确存在的服饰共同构成同一项资产，三个区域必须完全一致；之后的成长、变形、受伤、伪装或换装状态只引用并继承这一已确认的基础形象。',
  '任务：生成单个非人角色的标准三视图资产图，采用固定的正面、侧面、背面版式；身体比例服从物种特征与角色档案，不套用人类头身比。',
  '画布：16:9横向角色概念资产板，纯白色无缝背景；当角色的身体或外被为白色时，统一改用纯灰色无缝背景。',
  '中央前景：正面识别特写或中近景，按物种展示头部、吻部、喙、口器、眼睛、核心结构或最具辨识度的天然特征；不得为了特写添加人脸、人类五官、头发、皮肤或人类性别特征；保持自然静止的姿态，不表现剧情动作。',
  '左侧：完整的侧面参考，从身体最前端一直到尾部、翼尖、触须、足部或其他附肢末端，如实呈现轮廓、比例、关节、爪或蹄、鳞片、翅膀、尾巴、角或触角；不得裁切任何关键结构，不得画成人类侧视图。',
  '右侧：完整的背面参考，从最高点一直到接触地面的部位，展示后脑或对应结构、背部外被、收拢的翅膀、尾巴、后肢、甲壳、背部纹理以及装备的背面；角色自然背对镜头；不得出现第二个角色、多余的头、多余的肢体或错误的解剖结构。',
  '一致性与成像：三个区域是同一个角色，物种、形态、体型、生命阶段（档案写明时）、外被、颜色、材质、天然纹理和装备完全相同；所有区域清晰合焦，无背景虚化、景深、运动模糊或镜头光晕；沿用项目当前视觉风格的媒介、技法、材质表现和细节密度；不得添加档案没有写明的人类服装、鞋子、发饰、腰带、妆容或拟人化部件；无背景场景、额外道具、文字、标签、边框或投影底板；档案写明的穿戴和携带装备保留在原位。',
].join('\n\n')

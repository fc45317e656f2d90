import { nearestEntries } from '@shared/ai/nearness'
import { looksIn } from '@shared/characters/dossier'
import type { CharacterRecord } from '@shared/characters/types'
import { sceneStructureAndMaterials } from '@shared/scenes/auto-description'
import { truncatePromptSection } from '@shared/scenes/short-prompt'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { compilePropAssetPrompt } from '@shared/visual-style/asset-prompts/prop'
import { buildPropEraMaterialGuard } from '@shared/visual-style/material-guards'
import { joinLines, labelled, linesOf } from '@shared/visual-style/prompt-text'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { PropItemRecord } from './types'

const MAX_WORLDVIEW_ENTRIES = 8
const MAX_TOLD_ENTRIES = 3
const MAX_TOLD_LENGTH = 120
const TELLS_THE_ERA = /时代|年代|背景|世界观|朝代|纪年|历史|科技|工艺/

export const PROP_WHITE_BACKGROUND_PROMPT = joinLines([
  '生成一张单个道具的图鉴图：16:9横版，纯白无缝背景，道具完整居中，约占画面的三分之二，四周留白，任何部分都不被裁切。',
  '取最能说明形制的四分之三视角，书信、令牌等扁平之物以正面为主；比例、结构、开合方式、材质分区和资料写明的标记与状态清楚可辨，成套之物整齐地摆在一起。',
  '均匀柔和的光线，全物清晰对焦，底部只有很浅的接触阴影。不出现人物、手、环境、展台、陪衬物、多视图、标注、边框或水印；道具上只出现资料写明的文字。',
])

type PromptedProp = Pick<
  PropItemRecord,
  | 'name'
  | 'type'
  | 'description'
  | 'visualDescription'
  | 'storyFunction'
  | 'currentState'
  | 'tags'
  | 'sceneLocationId'
  | 'characterIds'
>

interface PropPromptContext {
  project?: { title?: string; genre?: string; projectKind?: string } | null
  profile: VisualStyleProfile | null
  propUnifiedPrefix: string
  characters: readonly CharacterRecord[]
  sceneLocations: readonly SceneLocationRecord[]
  worldviewEntries: readonly { type: string; title: string; content: string }[]
  referenceCount: number
}

const stated = (...texts: string[]) => texts.find((text) => !isStandIn(text)) ?? '未指定'

function holderLine({ name, role, appearanceDescription, description }: CharacterRecord): string {
  return `关联持有人视觉口径（只用于身份等级、使用尺度、配色和材质关系；不得在图鉴中生成人物、手或肢体）：${name}；角色定位：${stated(role)}；外型与服饰：${stated(appearanceDescription, looksIn(description))}`
}

function sceneLine({ name, type, visualDescription, description }: SceneLocationRecord): string {
  return `关联场景视觉口径（只用于时代、地域、材质、色谱和维护状态；不得复制场景构图或生成复杂背景）：${name}；场景类型：${stated(type)}；视觉描述：${stated(sceneStructureAndMaterials(visualDescription), description)}`
}

export function buildPropImagePromptFromProp(prop: PromptedProp, context: PropPromptContext): string {
  const { project, profile, propUnifiedPrefix: legacyPrefix, referenceCount } = context
  const holders = prop.characterIds.flatMap((id) => context.characters.find((character) => character.id === id) ?? [])
  const scene = context.sceneLocations.find(({ id }) => id === prop.sceneLocationId)
  const written = context.worldviewEntries.filter(({ content }) => !isStandIn(content))
  const entryLine = ({ type, title, content }: PropPromptContext['worldviewEntries'][number]) =>
    `${type}：${title}。${content}`
  const own = linesOf(
    prop.name,
    prop.type,
    prop.visualDescription,
    prop.description,
    prop.storyFunction,
    prop.currentState,
    prop.tags,
  )
  const worldview = nearestEntries(written, [joinLines(own)], MAX_WORLDVIEW_ENTRIES).map(entryLine)
  const setting = linesOf(project?.title, project?.genre, project?.projectKind, legacyPrefix, worldview)

  // A toy needs to know the time that it is from, and not every faction's history.
  const concerns = ({ type, title }: PropPromptContext['worldviewEntries'][number]) =>
    TELLS_THE_ERA.test(type + title) || (title.trim() !== '' && own.some((text) => text.includes(title.trim())))
  const concerned = written.filter(concerns)
  const told = (concerned.length ? concerned : written.slice(0, 1))
    .slice(0, MAX_TOLD_ENTRIES)
    .map((entry) => truncatePromptSection(entryLine(entry), MAX_TOLD_LENGTH))

  return compilePropAssetPrompt({
    profile,
    legacyPrefix,
    referenceCount,
    names: linesOf(prop.name, project?.title, scene?.name, ...holders.map(({ name }) => name)),
    facts: [
      `硬性道具时代/地域/阶层/常识护栏（最高优先级）：\n${buildPropEraMaterialGuard(joinLines([...setting, ...own]))}`,
      labelled('项目', project?.title),
      labelled('时代背景/题材口径', project?.genre),
      told.length ? `世界观约束：\n${joinLines(told)}` : '',
      ...holders.map(holderLine),
      scene ? sceneLine(scene) : '',
      `道具名称：${prop.name}`,
      `类型：${prop.type.trim() || '道具'}`,
    ],
    assetDescription: [
      labelled('视觉描述', prop.visualDescription),
      labelled('道具说明', prop.description),
      labelled('剧情功能', prop.storyFunction),
      // The picture shows the thing as its description does. What became of it later would contradict that.
      prop.visualDescription.trim() || prop.description.trim() ? '' : labelled('当前状态', prop.currentState),
      labelled('关键词', prop.tags.join('、')),
    ],
    outputPrompt: PROP_WHITE_BACKGROUND_PROMPT,
  })
}

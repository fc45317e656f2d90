// A palette is made in two steps: a model reads pictures and writes a plan, and the plan is drawn as a card.
import { whileAwaited } from '@renderer/ai/awaited'
import type { AssetKit } from '@renderer/assets/kit'
import type { ImageTask } from '@renderer/assets/tasks/image-task'
import { platformApi } from '@renderer/platform/api'
import { drawPalette } from '@renderer/visual-style/draw-palette'
import type { ScenePalettePromptRequest } from '@shared/channels/visual-style'
import { errorMessage } from '@shared/values'
import { SCENE_COLOR_PALETTE_PROMPT } from '@shared/visual-style/palette-prompts'

export interface PaletteOwner {
  projectId: string
  entityType: keyof typeof WORDING
  entityId: string
}

type PaletteSources = Pick<ScenePalettePromptRequest, 'sceneId' | 'familyId' | 'referenceImageDataUrls'> & {
  imagePaths: string[]
}

const WORDING = {
  scene_location: {
    steps: ['第一步分析场景图片失败：', '第二步生成色卡图片失败：'],
    noPlan: '模型没有返回可用结果',
    noPicture: '图片模型没有返回图片数据',
  },
  scene_family: {
    steps: ['', ''],
    noPlan: '模型没有返回可用族组色卡提示词',
    noPicture: '图片模型没有返回族组色卡图片',
  },
} as const

export const paletteTaskKey = ({ entityType, entityId }: Omit<PaletteOwner, 'projectId'>) =>
  `scene-palette:${entityType}:${entityId}`

export async function extractPalettePlan(kit: AssetKit, owner: PaletteOwner, sources: PaletteSources): Promise<string> {
  const { steps, noPlan } = WORDING[owner.entityType]
  await kit.ensureSaved()
  const { projectId } = owner
  const answer = await whileAwaited(
    { task: 'palette-analysis', context: { projectId } },
    platformApi.extractSceneColorPalettePrompt({
      ...sources,
      settings: kit.store.appSettings,
      projectId,
      imagePath: sources.imagePaths[0],
      prompt: SCENE_COLOR_PALETTE_PROMPT,
    }),
  )
  if (answer.success && answer.prompt.trim()) return answer.prompt.trim()
  throw new Error(steps[0] + ((!answer.success && answer.error) || noPlan))
}

/** The host puts the card in front of the owner's palettes, and the page mirrors that. Answers its path. */
export async function addPaletteCard(
  { store }: AssetKit,
  { token }: ImageTask,
  owner: PaletteOwner,
  prompt: string,
): Promise<string> {
  const { projectId, entityType, entityId } = owner
  const { steps, noPicture } = WORDING[entityType]
  const renderMode = store.getProjectWorkspace(projectId).visualStyleProfile?.renderMode
  const order = { settings: store.appSettings, projectId, prompt, renderMode, paletteOf: { entityType, entityId } }
  const draw = () =>
    drawPalette(order, noPicture).catch((cause) => {
      throw new Error(steps[1] + errorMessage(cause, noPicture), { cause })
    })
  const path = await token.order(draw)
  store.updateWorkspaceImageLists(owner, (held, list) =>
    list === 'colorPaletteImages' ? [...new Set([path, ...held])] : held,
  )
  return path
}

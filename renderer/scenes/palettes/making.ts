// A palette is made in two steps: a model reads pictures and writes a plan, and the plan is drawn as a card.
import type { AssetKit } from '@renderer/assets/kit'
import { platformApi } from '@renderer/platform/api'
import { MAIN_LIST } from '@renderer/store/images/image-lists'
import { drawPalettePicture } from '@renderer/visual-style/palette-picture'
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
    list: 'palettes',
    file: 'scene-palette',
    steps: ['第一步分析场景图片失败：', '第二步生成色卡图片失败：'],
    noPlan: '模型没有返回可用结果',
    noPicture: '图片模型没有返回图片数据',
    notSaved: '色卡保存失败',
  },
  scene_family: {
    list: MAIN_LIST,
    file: 'scene-family-palette',
    steps: ['', ''],
    noPlan: '模型没有返回可用族组色卡提示词',
    noPicture: '图片模型没有返回族组色卡图片',
    notSaved: '族组色卡保存失败',
  },
} as const

export const paletteTaskKey = ({ entityType, entityId }: Omit<PaletteOwner, 'projectId'>) =>
  `scene-palette:${entityType}:${entityId}`

export async function extractPalettePlan(kit: AssetKit, owner: PaletteOwner, sources: PaletteSources): Promise<string> {
  const { steps, noPlan } = WORDING[owner.entityType]
  await kit.ensureSaved()
  const answer = await platformApi.extractSceneColorPalettePrompt({
    ...sources,
    settings: kit.store.appSettings,
    projectId: owner.projectId,
    imagePath: sources.imagePaths[0],
    prompt: SCENE_COLOR_PALETTE_PROMPT,
  })
  if (answer.success && answer.prompt.trim()) return answer.prompt.trim()
  throw new Error(steps[0] + ((!answer.success && answer.error) || noPlan))
}

/** The host puts the card in front of the owner's palettes, and the page mirrors that. Answers its path. */
export async function addPaletteCard({ store }: AssetKit, owner: PaletteOwner, prompt: string): Promise<string> {
  const { projectId, entityType, entityId } = owner
  const { list, file, steps, noPicture, notSaved } = WORDING[entityType]
  const renderMode = store.getProjectWorkspace(projectId).visualStyleProfile?.renderMode
  const order = { settings: store.appSettings, projectId, prompt, renderMode }
  const dataUrl = await drawPalettePicture(order, noPicture).catch((cause) => {
    throw new Error(steps[1] + errorMessage(cause, noPicture), { cause })
  })
  const requireOwner = () => {
    if (!store.getWorkspaceImages(owner)) throw new Error('色卡所属的场景或族组已不存在，色卡未保存')
  }
  requireOwner()
  const place = { projectId, kind: 'scene', entityId, fileName: `${file}-${Date.now()}.png`, paletteOf: entityType }
  const saved = await platformApi.saveAssetImage({ dataUrl, ...place })
  if (!saved.success) throw new Error(saved.error || notSaved)
  requireOwner()
  const path = saved.relativePath
  store.updateWorkspaceImageLists(owner, (held, name) => (name === list ? [...new Set([path, ...held])] : held))
  return path
}

import type { AssetImageList } from '@renderer/assets/images/image-list'
import type { PreviewSource } from '@renderer/assets/images/preview'
import { confirmImageRemoval } from '@renderer/assets/images/removal'
import type { AssetKit } from '@renderer/assets/kit'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { resolveEffectiveScenePalette } from '@shared/scenes/palettes'
import type { ColorPaletteMode } from '@shared/scenes/types'
import { errorMessage, uniqueTrimmedList } from '@shared/values'
import { computed, proxyRefs } from 'vue'
import type { SceneEditor } from '../scene-editor'
import { addPaletteCard, extractPalettePlan, paletteTaskKey } from './making'

export type ScenePalette = ReturnType<typeof useScenePalette>

const MAX_SOURCES = 6
const NOUN = '场景色卡'

async function makeScenePalette(kit: AssetKit, from: PreviewSource): Promise<void> {
  const { store, message } = kit
  const owner = { ...from.owner, entityType: 'scene_location' } as const
  const { projectId, entityId: sceneId } = owner
  const imagePaths = uniqueTrimmedList([from.image, ...store.getSceneImagesInProject(projectId, sceneId)], {
    maxItems: MAX_SOURCES,
  })
  const entry = {
    owner,
    key: paletteTaskKey(owner),
    label: '提取场景色卡',
    description: `正在为 ${from.name} 分析图片并生成色卡`,
    failure: '色卡生成失败',
    isStoppable: false,
  }
  try {
    await runImageTask(kit, entry, async (task) => {
      const colorPalettePrompt = await extractPalettePlan(kit, owner, { sceneId, imagePaths })
      // Without its card, the plan would colour the scene against the card in use.
      const path = await addPaletteCard(kit, task, owner, colorPalettePrompt)
      store.updateSceneLocationInProject(projectId, sceneId, { colorPalettePrompt })
      store.markWorkspaceImageUnread(projectId, owner.entityType, sceneId, [path])
      const saved = await store.persistWorkspace()
      if (!saved.success) throw new Error(saved.error || '色卡已生成，但本机工作区保存失败')
    })
    message.success('色卡图已生成并保存到当前场景')
  } catch (error) {
    message.error(errorMessage(error))
  }
}

/** The palettes of the scene in the editor. They are stored at once, whatever becomes of the form. */
export function useScenePalette(kit: AssetKit, editor: SceneEditor, list: AssetImageList) {
  const { store, message } = kit
  const images = computed(() => editor.record?.colorPaletteImages ?? [])
  const isMaking = computed(() =>
    store.isAiTaskRunning(paletteTaskKey({ entityType: 'scene_location', entityId: editor.id })),
  )
  const inForce = computed(() => {
    const family = store.sceneFamilies.find(({ id }) => id === editor.form.familyId)
    return resolveEffectiveScenePalette(editor.record, family, store.visualStyleProfile ?? null)
  })

  async function makeFromPreview(): Promise<void> {
    const from = list.preview.source('提取色卡')
    if (from && !isMaking.value && kit.requireImageLine()) await makeScenePalette(kit, from)
  }

  function setMode(colorPaletteMode: ColorPaletteMode): void {
    const isOwn = colorPaletteMode === 'override'
    if (!editor.record) return void message.warning('请先保存场景，再设置本场景色卡')
    if (isOwn && images.value.length === 0) return void message.warning('请先从当前场景图片生成色卡，再使用本场景色卡')
    store.updateSceneLocation(editor.id, { colorPaletteMode })
    message.success(isOwn ? '已使用本场景色卡' : '已恢复跟随场景族/项目色卡')
  }

  return proxyRefs({
    images,
    inForce,
    isMaking,
    makeFromPreview,
    setMode,
    remove: (image: string) => editor.owner && confirmImageRemoval(kit, editor.owner, image, { noun: NOUN }),
    tidy: () => list.tidying.open({ noun: NOUN, images: () => images.value }),
  })
}

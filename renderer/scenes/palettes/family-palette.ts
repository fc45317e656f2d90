import { confirmImageRemoval } from '@renderer/assets/images/removal'
import type { AssetKit } from '@renderer/assets/kit'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { imageFilesOf, readImageFileAsDataUrl } from '@renderer/images/read-image-file'
import { resolveFamilyBaseScene } from '@shared/scenes/batch-plan'
import { resolveFamilyPaletteDisplay } from '@shared/scenes/palettes'
import type { ColorPaletteMode, SceneFamilyRecord } from '@shared/scenes/types'
import { errorMessage, uniqueBy, uniqueTrimmedList } from '@shared/values'
import { enabledVisualStyleReferencePaths } from '@shared/visual-style/references'
import { proxyRefs, ref, shallowReactive } from 'vue'
import type { FamilyEntry } from '../listing'
import { addPaletteCard, extractPalettePlan, type PaletteOwner, paletteTaskKey } from './making'

const MAX_PALETTE_SOURCES = 10
const MAX_UPLOAD_BYTES = 10 * 1024 * 1024

interface FamilyPaletteUpload {
  id: string
  name: string
  dataUrl: string
}

async function readFamilyPaletteUpload(file: File): Promise<FamilyPaletteUpload> {
  const { name, size, lastModified } = file
  const dataUrl = await readImageFileAsDataUrl(file).catch((cause) => {
    throw new Error(`无法读取参考图：${name}`, { cause })
  })
  if (!dataUrl.startsWith('data:image/')) throw new Error(`参考图格式无效：${name}`)
  return { id: `${name}:${size}:${lastModified}`, name, dataUrl }
}

/** Pictures from this machine that a family's palette is to be taken from. They are never stored. */
function useFamilyPaletteUploads({ message }: Pick<AssetKit, 'message'>) {
  const byFamily = shallowReactive(new Map<string, FamilyPaletteUpload[]>())
  const isReading = ref(false)
  const of = (familyId: string) => byFamily.get(familyId) ?? []

  async function add(familyId: string, files: readonly File[]): Promise<void> {
    if (files.length === 0 || isReading.value) return
    const room = MAX_PALETTE_SOURCES - of(familyId).length
    if (room <= 0) return void message.warning('每次最多上传 10 张族组色卡参考图')
    const fitting = files.filter(({ size }) => size <= MAX_UPLOAD_BYTES)
    const oversized = files.length - fitting.length
    const candidates = imageFilesOf(fitting).slice(0, room)
    if (candidates.length === 0)
      return void message.warning(oversized ? '单张参考图不能超过 10MB' : '请选择有效图片文件')
    isReading.value = true
    try {
      const read = await Promise.all(candidates.map(readFamilyPaletteUpload))
      const held = of(familyId)
      const all = uniqueBy([...held, ...read], ({ id }) => id)
      byFamily.set(familyId, all)
      if (oversized) message.warning(`已跳过 ${oversized} 张超过 10MB 的图片`)
      if (all.length > held.length) message.success(`已加入 ${all.length - held.length} 张族组色卡参考图`)
    } catch (error) {
      message.error(errorMessage(error, '参考图读取失败'))
    } finally {
      isReading.value = false
    }
  }

  function remove(familyId: string, index: number): void {
    byFamily.set(familyId, of(familyId).toSpliced(index, 1))
  }

  return { isReading, of, add, remove }
}

export type FamilyPalettes = ReturnType<typeof useFamilyPalettes>

const STATUSES = {
  family: {
    label: '使用本族色卡',
    description: '本族色卡已启用；族组内未单独覆盖的场景会优先遵循它。',
  },
  project: { label: '跟随项目通用色卡', description: '本族色卡未启用，当前跟随项目通用色卡。' },
  none: {
    label: '未启用色卡',
    description: '本族色卡和项目通用色卡都未启用，场景只使用视觉规则与场景自身提示词。',
  },
} as const

export function useFamilyPalettes(kit: AssetKit) {
  const { store, message } = kit
  const uploads = useFamilyPaletteUploads(kit)
  const ownerOf = (entityId: string): PaletteOwner => ({ ...kit.ownerOf(entityId), entityType: 'scene_family' })
  const isMaking = (familyId: string) => store.isAiTaskRunning(paletteTaskKey(ownerOf(familyId)))

  function statusOf(family: SceneFamilyRecord) {
    const { source } = resolveFamilyPaletteDisplay(family, store.visualStyleProfile ?? null)
    return { source, ...STATUSES[source === 'scene' ? 'none' : source] }
  }

  /** The uploads first; stored pictures fill the room that they leave. */
  function sourcesOf({ family, scenes }: FamilyEntry) {
    const base = resolveFamilyBaseScene(family, scenes)
    const referenceImageDataUrls = uploads.of(family.id).map(({ dataUrl }) => dataUrl)
    const stored = uniqueTrimmedList([
      ...enabledVisualStyleReferencePaths(store.visualStyleProfile, 'scene'),
      ...(base?.sceneImages ?? []),
      ...scenes.map(({ sceneImages }) => sceneImages[0]),
    ])
    const imagePaths = stored.slice(0, MAX_PALETTE_SOURCES - referenceImageDataUrls.length)
    return { familyId: family.id, sceneId: base?.id ?? '', referenceImageDataUrls, imagePaths }
  }

  async function make(family: FamilyEntry): Promise<void> {
    const [owner, sources] = [ownerOf(family.id), sourcesOf(family)]
    const count = sources.referenceImageDataUrls.length + sources.imagePaths.length
    if (count === 0) return void message.warning('请先上传至少一张族组色卡参考图')
    if (isMaking(family.id) || !kit.requireImageLine()) return
    const entry = {
      owner,
      key: paletteTaskKey(owner),
      label: '提取场景族色卡',
      description: `正在综合 ${count} 张参考图生成色卡`,
      failure: '族组色卡生成失败',
      isStoppable: false,
    }
    try {
      await runImageTask(kit, entry, async (task) => {
        const colorPalettePrompt = await extractPalettePlan(kit, owner, sources)
        await addPaletteCard(kit, task, owner, colorPalettePrompt)
        // A new palette is used only once the author has seen it.
        store.updateSceneFamilyInProject(owner.projectId, family.id, {
          colorPalettePrompt,
          colorPaletteMode: 'inherit',
        })
        await store.persistWorkspace()
      })
      message.success('族组11色色卡已生成；请确认后点击“使用本族色卡”')
    } catch (error) {
      message.error(errorMessage(error))
    }
  }

  function setMode({ id, colorPaletteImages }: SceneFamilyRecord, colorPaletteMode: ColorPaletteMode): void {
    const isOwn = colorPaletteMode === 'override'
    if (isOwn && colorPaletteImages.length === 0) return void message.warning('请先生成族组色卡，再使用本族色卡')
    store.updateSceneFamily(id, { colorPaletteMode })
    message.success(
      isOwn
        ? '已使用本族色卡，族组内场景将优先遵循它'
        : '已恢复跟随上级色卡；若项目通用色卡未启用，当前族组将不使用色卡',
    )
  }

  const remove = (familyId: string, image: string) =>
    confirmImageRemoval(kit, ownerOf(familyId), image, { noun: '族组色卡', title: '删除场景族色卡' })

  return { uploads: proxyRefs(uploads), statusOf, isMaking, make, setMode, remove }
}

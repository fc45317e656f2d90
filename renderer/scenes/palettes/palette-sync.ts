// Redraws pictures of a scene in the colours of its own palette. The sources stay.
import { runSeries, type Series } from '@renderer/ai/series'
import { findUnrenewed, noteRenewed, noteUnrenewed } from '@renderer/ai/unrenewed'
import { type Failure, withFailures } from '@renderer/assets/failures'
import { type AssetImageList, captionOf } from '@renderer/assets/images/image-list'
import type { AssetKit } from '@renderer/assets/kit'
import { createAiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { redrawImage } from '@renderer/assets/tasks/image-requests'
import type { ImageTask } from '@renderer/assets/tasks/image-task'
import { platformApi } from '@renderer/platform/api'
import { createImageTaskKey, imageTaskKeyPrefix } from '@shared/assets/task-keys'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref, watch } from 'vue'
import type { SceneEditor } from '../scene-editor'

export type PaletteSync = ReturnType<typeof usePaletteSync>

const SYNC_ALL = 'palette-sync-all'

const unsyncedId = (sceneId: string, image: string) => `palette:${sceneId}:${image}`

/** What the last run has not redrawn, unless there is a newer palette; else all. */
function imagesToSync({ id, colorPaletteImages: [palette = ''], sceneImages }: SceneLocationRecord): readonly string[] {
  const isUnrenewed = findUnrenewed()
  const left = sceneImages.filter((image) => isUnrenewed(unsyncedId(id, image), palette))
  return left.length > 0 ? left : sceneImages
}

const redrawOf = (palette: string, imagePath: string) => ({
  imagePath,
  imagePaths: [palette, imagePath],
  prompt: '按照图一色卡，重构图二场景。',
  failure: '同步色卡失败',
})

interface Sync {
  palette: string
  images: readonly string[]
  lanes: number
}

async function syncImages(kit: AssetKit, task: ImageTask, { palette, images, lanes }: Sync, series: Series) {
  const { owner, key, token } = task
  const listed = kit.store.getWorkspaceImages(owner) ?? []
  const failures: Failure[] = []
  let warning = ''

  async function sync(image: string): Promise<void> {
    const id = unsyncedId(owner.entityId, image)
    const requestId = `${key}:${images.indexOf(image)}`
    const saveFailure = '同步色卡结果保存失败'
    const request = { ...redrawOf(palette, image), saveFailure, task: { ...task, key: requestId } }
    const release = token.track(requestId)
    try {
      const stored = await series.order(() => redrawImage(kit, owner, request))
      warning ||= stored.warning ?? ''
      noteRenewed(id)
    } finally {
      release()
    }
  }
  const noteFailure = (error: unknown, image: string) =>
    void failures.push({ name: captionOf(kit, listed.indexOf(image)), error: errorMessage(error, '同步色卡失败') })

  // First, so that a run that was stopped or cut off is taken up again where it was.
  const marks = images.map((image) => [unsyncedId(owner.entityId, image), palette] as const)
  noteUnrenewed(owner.projectId, marks)
  await series.each(images, lanes, sync, noteFailure)
  series.signal.throwIfAborted()
  const saved = images.length - failures.length
  const counts = `已完成 ${saved} 张，失败 ${failures.length} 张`
  return { saved, warning, flaw: failures.length > 0 ? withFailures(counts, failures) : undefined }
}

export function usePaletteSync(kit: AssetKit, editor: SceneEditor, { preview }: AssetImageList) {
  const { message } = kit
  const visible = ref(false)
  const concurrency = ref(2)
  watch(
    () => [editor.visible, editor.session],
    () => (visible.value = false),
  )

  async function syncPreviewed(): Promise<void> {
    const from = preview.source('同步色卡')
    const palette = editor.record?.colorPaletteImages[0]
    if (!from) return
    if (!palette) return void message.warning('当前场景还没有色卡图，请先点击“提取色卡”生成')
    if (!kit.requireImageLine()) return
    const isStored = await preview.run(from, {
      ...redrawOf(palette, from.image),
      work: 'palette-sync',
      label: '同步色卡',
      description: `正在按 ${from.name} 的色卡重构当前场景图`,
      success: '已按色卡重构并保存场景图',
      successElsewhere: '已按色卡重构并保存到原场景',
      started: '同步色卡已开始，可继续处理其它图片',
    })
    if (isStored) noteRenewed(unsyncedId(from.owner.entityId, from.image))
  }

  /** Warns when something is missing. */
  function subject() {
    const { record } = editor
    const palette = record?.colorPaletteImages[0]
    if (!record) message.warning('请先选择一个已保存的场景图鉴')
    else if (!palette) message.warning('这个场景还没有色卡图，请先打开任一场景图并点击“提取色卡”生成')
    else if (record.sceneImages.length === 0) message.warning('这个场景还没有可同步的场景图片')
    else if (kit.store.isAiTaskRunningWithPrefix(imageTaskKeyPrefix(kit.kind, record.id, SYNC_ALL)))
      message.warning('这个场景的图片正在同步色卡，请等它完成')
    else return { ...record, palette }
    return undefined
  }

  async function syncAll(): Promise<void> {
    const scene = visible.value && subject()
    if (!scene || !kit.requireImageLine()) return
    visible.value = false
    const [lanes, images] = [concurrency.value, imagesToSync(scene)]
    const owner = kit.ownerOf(scene.id)
    const key = createImageTaskKey(kit.kind, scene.id, SYNC_ALL)
    const token = createAiTaskCancellation(platformApi.cancelAiTask)
    const entry = {
      ...{ key, kind: 'cover', label: '批量同步色卡', subject: scene.name, panel: kit.panel },
      description: `正在按 ${lanes} 个并发为 ${scene.name} 的 ${images.length} 张图片同步色卡`,
      projectId: owner.projectId,
      // What is under way when the team changes is paid for by the one before, and still taken.
      onCancel: (reason?: string) => reason ?? token.cancel(),
    }
    const task = { owner, key, token, failure: '批量同步色卡失败' }
    const sync = { palette: scene.palette, images, lanes }
    const outcome = await runSeries(entry, (series) => syncImages(kit, task, sync, series)).catch(() => undefined)
    if (!outcome) return
    const { saved, warning, flaw } = outcome
    if (flaw) kit.store.finalizeManualTask(key, 'error', flaw)
    if (flaw) message[saved > 0 ? 'warning' : 'error'](flaw)
    else if (warning) message.warning(warning)
    else message.success(`已按色卡同步 ${saved} 张场景图`)
  }

  /** What the question says. */
  const scope = computed(() => {
    // Asked for as it opens: what has failed is told by no record.
    const record = visible.value && editor.record
    const images = record ? imagesToSync(record) : []
    return record && images.length === record.sceneImages.length
      ? `全部 ${images.length} 张图片`
      : `上次失败的 ${images.length} 张图片`
  })

  return proxyRefs({
    visible,
    concurrency,
    scope,
    syncPreviewed,
    ask: () => void (visible.value = !!subject()),
    syncAll,
  })
}

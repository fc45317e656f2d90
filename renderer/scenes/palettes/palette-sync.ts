// Redraws pictures of a scene in the colours of its own palette. The sources stay.
import type { AssetImageList } from '@renderer/assets/images/image-list'
import type { AssetKit } from '@renderer/assets/kit'
import { redrawImage } from '@renderer/assets/tasks/image-requests'
import { type ImageTask, runImageTask } from '@renderer/assets/tasks/image-task'
import { accountResets } from '@renderer/store/account-resets'
import { createImageTaskKey, imageTaskKeyPrefix } from '@shared/assets/task-keys'
import { createGate } from '@shared/async/gate'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref, shallowReactive, watch } from 'vue'
import type { SceneEditor } from '../scene-editor'

export type PaletteSync = ReturnType<typeof usePaletteSync>

const SYNC_ALL = 'palette-sync-all'

/** By scene, what a run has failed to redraw. The next one takes only that, unless there is a newer palette. */
const leftOver = shallowReactive(new Map<string, { palette: string; images: readonly string[] }>())
accountResets.add(() => leftOver.clear())

function imagesToSync({ id, colorPaletteImages: [palette], sceneImages }: SceneLocationRecord): readonly string[] {
  const left = leftOver.get(id)
  const images = left?.palette === palette ? sceneImages.filter((image) => left?.images.includes(image)) : []
  return images.length > 0 ? images : sceneImages
}

const redrawOf = (palette: string, imagePath: string) => ({
  imagePath,
  imagePaths: [palette, imagePath],
  prompt: '按照图一色卡，重构图二场景。',
  failure: '同步色卡失败',
})

async function syncImages(
  kit: AssetKit,
  { owner, token }: ImageTask,
  palette: string,
  images: readonly string[],
  limit: number,
) {
  const gate = createGate(limit)
  async function sync(image: string) {
    token.admitOrder()
    return redrawImage(kit, owner, { ...redrawOf(palette, image), saveFailure: '同步色卡结果保存失败' })
  }
  const outcomes = await Promise.allSettled(images.map((image) => gate.run(() => sync(image))))
  const failures = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? errorMessage(outcome.reason, '同步色卡失败') : [],
  )
  const failed = images.filter((_, at) => outcomes[at]?.status === 'rejected')
  if (failed.length > 0) leftOver.set(owner.entityId, { palette, images: failed })
  else leftOver.delete(owner.entityId)
  const warning = outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' && outcome.value.warning) || [])[0]
  const saved = images.length - failures.length
  return { saved, warning, flaw: failures[0] && `已完成 ${saved} 张，失败 ${failures.length} 张：${failures[0]}` }
}

export function usePaletteSync(kit: AssetKit, editor: SceneEditor, { preview }: AssetImageList) {
  const { message } = kit
  const visible = ref(false)
  const concurrency = ref(2)
  watch(
    () => [editor.visible, editor.session],
    () => (visible.value = false),
  )

  function syncPreviewed(): void {
    const from = preview.source('同步色卡')
    const palette = editor.record?.colorPaletteImages[0]
    if (!from) return
    if (!palette) return void message.warning('当前场景还没有色卡图，请先点击“提取色卡”生成')
    if (!kit.requireImageLine()) return
    void preview.run(from, {
      ...redrawOf(palette, from.image),
      work: 'palette-sync',
      label: '同步色卡',
      description: `正在按 ${from.name} 的色卡重构当前场景图`,
      success: '已按色卡重构并保存场景图',
      successElsewhere: '已按色卡重构并保存到原场景',
      started: '同步色卡已开始，可继续处理其它图片',
    })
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
    const [owner, limit, images] = [kit.ownerOf(scene.id), concurrency.value, imagesToSync(scene)]
    const entry = {
      owner,
      key: createImageTaskKey(kit.kind, scene.id, SYNC_ALL),
      label: '批量同步色卡',
      description: `正在按 ${limit} 个并发为 ${scene.name} 的 ${images.length} 张图片同步色卡`,
      failure: '批量同步色卡失败',
      isStoppable: false,
    }
    const sync = (task: ImageTask) => syncImages(kit, task, scene.palette, images, limit)
    const { saved, warning, flaw } = await runImageTask(kit, entry, sync, (outcome) => outcome.flaw)
    if (flaw) message[saved > 0 ? 'warning' : 'error'](flaw)
    else if (warning) message.warning(warning)
    else message.success(`已按色卡同步 ${saved} 张场景图`)
  }

  /** What the question says. */
  const scope = computed(() => {
    const { record } = editor
    const images = record ? imagesToSync(record) : []
    return images.length === record?.sceneImages.length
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

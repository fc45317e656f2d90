// Redraws pictures of a scene in the colours of its own palette. The sources stay.
import type { AssetImageList } from '@renderer/assets/images/image-list'
import type { AssetKit } from '@renderer/assets/kit'
import { redrawImage } from '@renderer/assets/tasks/image-requests'
import { type ImageTask, runImageTask } from '@renderer/assets/tasks/image-task'
import { createImageTaskKey, imageTaskKeyPrefix } from '@shared/assets/task-keys'
import { createGate } from '@shared/async/gate'
import { errorMessage } from '@shared/values'
import { proxyRefs, ref, watch } from 'vue'
import type { SceneEditor } from '../scene-editor'

export type PaletteSync = ReturnType<typeof usePaletteSync>

const SYNC_ALL = 'palette-sync-all'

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
  images: string[],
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
    const [owner, limit] = [kit.ownerOf(scene.id), concurrency.value]
    const entry = {
      owner,
      key: createImageTaskKey(kit.kind, scene.id, SYNC_ALL),
      label: '批量同步色卡',
      description: `正在按 ${limit} 个并发为 ${scene.name} 的 ${scene.sceneImages.length} 张图片同步色卡`,
      failure: '批量同步色卡失败',
      isStoppable: false,
    }
    const sync = (task: ImageTask) => syncImages(kit, task, scene.palette, scene.sceneImages, limit)
    const { saved, warning, flaw } = await runImageTask(kit, entry, sync, (outcome) => outcome.flaw)
    if (flaw) message[saved > 0 ? 'warning' : 'error'](flaw)
    else if (warning) message.warning(warning)
    else message.success(`已按色卡同步 ${saved} 张场景图`)
  }

  return proxyRefs({ visible, concurrency, syncPreviewed, ask: () => void (visible.value = !!subject()), syncAll })
}

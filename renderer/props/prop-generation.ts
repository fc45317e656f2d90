/*
 * Draws pictures for props, either one from the open editor or many as a batch over the prop list.
 * Both ways build a request from the prop and its project's workspace and hand it to the same
 * image task. The single way saves the form first, while the batch fixes its targets at the start
 * and looks each prop up again when its turn comes. The project id is carried along from step to
 * step, so opening another project midway does not change where the prompt takes its data from.
 */
import type { AssetEditor } from '@renderer/assets/editor'
import type { AssetKit } from '@renderer/assets/kit'
import { type BatchRun, useAssetBatch } from '@renderer/assets/tasks/batch'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { activeStyleReferencePaths, generateImage } from '@renderer/assets/tasks/image-requests'
import { isStopped, runImageTask, tellImageFailure, untilDrawn } from '@renderer/assets/tasks/image-task'
import { buildPropImagePromptFromProp } from '@shared/props/image-prompt'
import type { PropItemRecord } from '@shared/props/types'
import { datedWorldview } from '@shared/visual-style/dated-worldview'
import { buildVisualStyleNegativePrompt } from '@shared/visual-style/style-prompts'
import { computed } from 'vue'

/** Everything but the prop comes from its own project as that is now, whichever is open. */
function propImageRequest(kit: AssetKit, prop: PropItemRecord, projectId: string) {
  const workspace = kit.store.getProjectWorkspace(projectId)
  const project = kit.store.projects.find(({ id }) => id === projectId)
  const profile = workspace.visualStyleProfile
  // The prompt is told how many reference pictures go along, so that count and the list that is
  // sent must come from this one array.
  const imagePaths = activeStyleReferencePaths(kit, projectId)
  return {
    prompt: buildPropImagePromptFromProp(prop, {
      ...workspace,
      worldviewEntries: datedWorldview(workspace),
      project,
      profile,
      referenceCount: imagePaths.length,
    }),
    negativePrompt: buildVisualStyleNegativePrompt(profile, 'prop'),
    imagePaths,
  }
}

/**
 * A batch passes its token as `parent`, which ties the picture to the run; a picture asked for
 * from the editor has no parent.
 */
function generatePropImageForItem(kit: AssetKit, prop: PropItemRecord, projectId: string, parent?: AiTaskCancellation) {
  const request = propImageRequest(kit, prop, projectId)
  const entry = {
    owner: kit.ownerOf(prop.id, projectId),
    label: 'AI 生成道具图',
    description: `正在为 ${prop.name} 生成图鉴图片`,
    order: request.prompt,
    isPortrait: true,
    failure: '道具图片生成失败',
    parent,
  }
  return runImageTask(kit, entry, (task) => generateImage(kit, task, request))
}

export function usePropGeneration(kit: AssetKit, editor: AssetEditor) {
  const { store, message } = kit
  const batch = useAssetBatch(kit)
  // For a prop with two pictures and one with none, 'all' takes both and 'missing' takes only the
  // second. 'undrawn' ignores the pictures and goes by the ids the batch holds.
  const batchTargets = computed(() =>
    store.propItems.filter(({ id, propImages }) =>
      batch.mode === 'undrawn' ? batch.undrawn.includes(id) : batch.mode === 'all' || propImages.length === 0,
    ),
  )

  /** The form is saved first, so the picture shows what the author sees. */
  async function handleGeneratePropImage(): Promise<void> {
    if (!editor.name) return void message.warning('请先填写道具名称')
    // Both checks come before the save, so a refused request creates no draft.
    if (!kit.requireImageLine()) return
    const owner = editor.record
      ? await editor.save()
      : await editor.ensureRecord('已先创建道具草稿，图片会自动保存到这个道具')
    // Read back after the save, so that the prompt is built from the stored fields and not from an
    // older copy.
    const prop = store.propItems.find(({ id }) => id === owner?.entityId)
    if (!prop || !owner) return
    try {
      await generatePropImageForItem(kit, prop, owner.projectId)
      message.success('道具图片已生成')
    } catch (error) {
      if (isStopped(error)) message.info('道具图片生成已停止')
      else tellImageFailure(kit, error)
    }
  }

  async function startBatchGenerateProps(): Promise<void> {
    // Both are fixed before the run: the computed list shrinks as pictures arrive, and the mode
    // may change. `isAll` is true for 'undrawn' as well, so those props are drawn even if they
    // hold pictures.
    const [targets, isAll] = [batchTargets.value, batch.mode !== 'missing']
    /** Read when its turn comes: it may have been edited, and whatever has got a picture is not paid for again. */
    async function generateOne(id: string, { projectId, token }: BatchRun): Promise<void> {
      // The wait must come before the lookup below, or the picture count would be read too early
      // and a prop could be drawn twice.
      if (!isAll) await untilDrawn(kit, kit.ownerOf(id, projectId), token)
      const prop = store.getProjectWorkspace(projectId).propItems.find((held) => held.id === id)
      if (!prop) throw new Error('道具已不存在')
      if (isAll || prop.propImages.length === 0) await generatePropImageForItem(kit, prop, projectId, token)
    }
    await batch.run(
      {
        label: '批量生成道具图',
        description: `正在按 ${batch.concurrency} 个并发${isAll ? '生成全部' : '补齐'}道具图片`,
        entityIds: targets.map(({ id }) => id),
        nothing: isAll ? '当前没有可生成的道具' : '所有道具都已有道具图片',
        success: isAll ? '全部道具图片已批量生成完成' : '道具图片已批量补齐',
        isRenewal: isAll,
        failed: (count) => ({ entry: `${count} 个道具生成失败`, warning: `批量生成完成，${count} 个道具失败` }),
      },
      (run) => run.forEach(targets, ({ id }) => generateOne(id, run)),
    )
  }

  return { batch, batchTargets, handleGeneratePropImage, startBatchGenerateProps }
}

// A variant's picture is the confirmed base picture, edited, so that every state keeps the same face.
import type { AssetKit } from '@renderer/assets/kit'
import type { AssetBatch, BatchPlan } from '@renderer/assets/tasks/batch'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { redrawImage } from '@renderer/assets/tasks/image-requests'
import { AlreadyOrdered, type ImageTask, isStopped, runImageTask } from '@renderer/assets/tasks/image-task'
import { withLeadingImages } from '@shared/characters/appearance'
import { buildCharacterAppearanceEditPrompt } from '@shared/characters/appearance-prompts'
import { formInputOf } from '@shared/characters/image-prompt'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'
import { computed, ref } from 'vue'
import { type CharacterEditor, characterOf } from '../editor/character-editor'
import { buildCharacterFormPayload } from '../editor/character-form'
import { changeVariantImages } from './variant-editing'

const NO_BASE_IMAGE = '请先在右侧选择候选封面，并点击“确定当前封面为基础形象”'
const BASE_IS_NOT_DRAWN = '基础形象请在右侧生成或上传候选、选为封面后，再点击“确定当前封面为基础形象”'

/** Nothing was asked for, so nothing has failed. */
class Skipped extends Error {}

const isSkipped = (error: unknown): error is Error => error instanceof Skipped || error instanceof AlreadyOrdered

// Not the panel's: the work goes on when the panel is left.
const generatingVariantId = ref('')
const isBatchRunning = ref(false)

/** As its form says, saved or not, while the editor shows it. */
function subjectOf(kit: AssetKit, editor: CharacterEditor, owner: ImageOwner) {
  const stored = characterOf(kit, owner)
  return stored && editor.shows(owner) ? { ...stored, ...buildCharacterFormPayload(editor.form, stored) } : stored
}

function planOf(character: ReturnType<typeof subjectOf>, variantId: string) {
  const variant = character?.appearanceVariants.find(({ id }) => id === variantId)
  if (!character || !variant) throw new Skipped('形象状态不存在')
  if (!(variant.stableTraits || variant.deltaDescription || variant.generationPrompt))
    throw new Skipped('请先填写这个形象的稳定特征、状态变化或生成提示词')
  if (variantId === character.baseAppearanceId) throw new Skipped(BASE_IS_NOT_DRAWN)
  const base = character.appearanceVariants.find(({ id }) => id === character.baseAppearanceId)
  const imagePath = base?.images[0]
  if (!imagePath) throw new Skipped(NO_BASE_IMAGE)
  const prompt = buildCharacterAppearanceEditPrompt(variant, formInputOf(character), base)
  return { name: variant.name, imagePath, prompt }
}

function batchPlan(
  ids: readonly string[],
  isAnew: boolean,
  counts: { failed: Set<string>; waiting: number },
): BatchPlan {
  const total = ids.length
  return {
    label: '批量生成角色状态图',
    description: '正在按基础图逐个生成状态',
    entityIds: ids,
    nothing: '当前角色还没有可生成的状态版本',
    success: isAnew ? `已重新生成全部 ${total} 个状态` : `已生成全部 ${total} 个未生成状态`,
    stopped: '状态批量生成已停止，已完成的图片已保留',
    waiting: () =>
      counts.waiting ? `已生成全部 ${total} 个状态，其中 ${counts.waiting} 个等待团队云端同步` : undefined,
    failed: (count) => ({
      entry: counts.failed.size > 0 ? `${counts.failed.size} 个状态生成失败` : undefined,
      warning: `状态批量生成完成：成功 ${total - count} 个，失败或跳过 ${count} 个`,
    }),
  }
}

export function useVariantImages(kit: AssetKit, editor: CharacterEditor, batch: AssetBatch) {
  const { message } = kit
  const isBusy = computed(() => isBatchRunning.value || generatingVariantId.value !== '')
  const storedLook = (variantId: string) => editor.record?.appearanceVariants.find(({ id }) => id === variantId)
  const imagesOf = (variantId: string) => storedLook(variantId)?.images ?? []
  /** The base has another picture since this look was drawn. */
  function showsFormerBase(variantId: string): boolean {
    const { drawnFrom, images = [] } = storedLook(variantId) ?? {}
    const [base] = imagesOf(editor.form.baseAppearanceId)
    return !!drawnFrom && !!base && images.length > 0 && drawnFrom !== base
  }
  const hasBaseImage = computed(() => imagesOf(editor.form.baseAppearanceId).length > 0)

  async function generate(owner: ImageOwner, variantId: string, parent?: AiTaskCancellation) {
    const { name, ...request } = planOf(subjectOf(kit, editor, owner), variantId)
    const entry = {
      owner,
      label: `生成形象：${name}`,
      description: `正在修改基础人物图生成 ${name}`,
      failure: '形象图片生成失败',
      busy: '这个角色已有图片正在生成，请等待完成后再继续',
      parent,
    }

    async function draw(task: ImageTask) {
      generatingVariantId.value = variantId
      await kit.ensureSaved()
      const failures = { failure: '人物状态修改失败', saveFailure: '人物状态图片保存失败' }
      const { addedImages, warning } = await redrawImage(kit, owner, { ...request, ...failures, variantId, task })
      if (addedImages.length === 0) throw new Error('人物状态修改成功，但没有保存新的状态图片')
      const origin = { drawnFrom: request.imagePath }
      changeVariantImages(kit, owner, variantId, (images) => withLeadingImages(images, addedImages), origin)
      return { name, warning }
    }

    return runImageTask(kit, entry, (task) => draw(task).finally(() => (generatingVariantId.value = '')))
  }

  /**
   * The character in the editor, unless nothing can be drawn for it now. Its form is saved, since a new look needs a
   * place for its picture. What is typed later is drawn too, but waits for the author to save it.
   */
  async function readyOwner(): Promise<ImageOwner | undefined> {
    if (isBusy.value) return undefined
    if (!hasBaseImage.value) return void message.warning(NO_BASE_IMAGE)
    return kit.requireImageLine() ? editor.save() : undefined
  }

  async function generateAppearanceVariantImage(variantId: string): Promise<void> {
    const owner = await readyOwner()
    if (!owner) return
    try {
      const { name, warning } = await generate(owner, variantId)
      if (warning) message.warning(warning)
      else message.success(`${name}已按基础人物图修改并保存`)
    } catch (error) {
      if (isSkipped(error)) message.warning(error.message)
      else if (!isStopped(error)) message.error(errorMessage(error))
    }
  }

  /** The looks still show the face that the base had when they were drawn. */
  const mayDrawAnew = (count: number) =>
    kit.confirm({
      title: '全部重新生成',
      content: `${count} 个状态都已有图片。按现在的基础形象重新生成这 ${count} 张，会再次计费；原有图片会保留，新图片排在最前。`,
      positiveText: `重新生成 ${count} 个状态`,
      danger: false,
    })

  async function generateAllAppearanceVariantImages(): Promise<void> {
    const owner = await readyOwner()
    if (!owner) return
    const others = editor.form.appearanceVariants.filter(({ id }) => id !== editor.form.baseAppearanceId)
    const missing = others.filter(({ id }) => imagesOf(id).length === 0)
    const isAnew = others.length > 0 && missing.length === 0
    const targets = isAnew ? others : missing
    if (isAnew && !(await mayDrawAnew(others.length))) return

    const counts = { failed: new Set<string>(), waiting: 0 }
    async function generateAndCount(of: ImageOwner, variantId: string, token: AiTaskCancellation): Promise<void> {
      try {
        if ((await generate(of, variantId, token)).warning) counts.waiting++
        // An outage may have failed it before.
        counts.failed.delete(variantId)
      } catch (error) {
        if (!isSkipped(error)) counts.failed.add(variantId)
        throw error
      }
    }

    isBatchRunning.value = true
    const plan = batchPlan(
      targets.map(({ id }) => id),
      isAnew,
      counts,
    )
    await batch.run(plan, async ({ token, step }) => {
      for (const look of targets) if (!token.canceled) await step(look, () => generateAndCount(owner, look.id, token))
    })
    isBatchRunning.value = false
  }

  return {
    isBusy,
    isBatchRunning,
    generatingVariantId,
    hasBaseImage,
    imagesOf,
    showsFormerBase,
    generateAppearanceVariantImage,
    generateAllAppearanceVariantImages,
  }
}

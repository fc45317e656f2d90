import type { AssetKit } from '@renderer/assets/kit'
import { type BatchRun, useAssetBatch } from '@renderer/assets/tasks/batch'
import { untilDrawn } from '@renderer/assets/tasks/image-task'
import { createGate } from '@shared/async/gate'
import { isMwMidjourneyImageModel } from '@shared/images/models'
import { sceneArtGenerationContext } from '@shared/scenes/art-context'
import { resolveExplicitSceneBaseId } from '@shared/scenes/asset-state'
import { hasSceneGraphAutoSections } from '@shared/scenes/auto-description'
import {
  buildSceneBatchFamilyPlans,
  resolveBatchScopeLabel,
  sceneLacksVisualDescription,
} from '@shared/scenes/batch-plan'
import { baseSceneOf } from '@shared/scenes/continuity'
import type { SceneImageMode } from '@shared/scenes/image-modes'
import { isReferenceOnlyStyleMode } from '@shared/scenes/reference-only'
import type { SceneLocationRecord } from '@shared/scenes/types'
import { enabledVisualStyleReferencePaths } from '@shared/visual-style/references'
import { computed, proxyRefs, ref } from 'vue'
import type { SceneDescriptions } from './description'
import type { SceneFamilies } from './families'
import { generateSceneImage, type SceneImageOrder } from './generation'
import { captureSceneGenerationInput, findScene } from './generation-input'

export type SceneBatch = ReturnType<typeof useSceneBatch>

/** The scene as it was at the start of the run; it is read again when its turn comes. */
interface Job extends Pick<SceneImageOrder, 'scene' | 'mode' | 'art' | 'input'> {
  /** Also a picture that exists is made anew, and a description where the author wants it. */
  isForced: boolean
  isRewritten: boolean
}

/**
 * A run goes on with the style that it began with. Once one of its pictures was switched off, replaced or deleted, the
 * host would refuse it, and the scene follows the project as it is now.
 */
function inForce(kit: AssetKit, job: Job, scene: SceneLocationRecord): Pick<Job, 'art' | 'input'> {
  const input = captureSceneGenerationInput(kit, scene, job.input.projectId)
  const inUse = [...enabledVisualStyleReferencePaths(input.profile, 'scene'), input.palette.imagePath]
  if (job.input.styleReferencePaths.every((path) => inUse.includes(path))) return job
  return { input, art: sceneArtGenerationContext(scene, input) }
}

/** Answers the picture that it made, if any. */
async function runSceneBatchJob(
  kit: AssetKit,
  descriptions: SceneDescriptions,
  { projectId, token }: BatchRun,
  job: Job,
  baseImagePath?: string,
): Promise<string | undefined> {
  const { mode, isForced } = job
  function current(): SceneLocationRecord {
    token.throwIfCanceled()
    const scene = findScene(kit, kit.ownerOf(job.scene.id, projectId))
    if (!scene) throw new Error(`${job.scene.name}不存在，无法生成`)
    return scene
  }

  /** The base may have got its description in this very run. */
  function styleOf(scene: SceneLocationRecord): Pick<Job, 'art' | 'input'> {
    const { art, input } = inForce(kit, job, scene)
    const baseText = baseSceneOf(scene, kit.store.getProjectWorkspace(projectId).sceneLocations)?.visualDescription
    return { input, art: { ...art, sceneBaseVisualDescription: baseText || art.sceneBaseVisualDescription } }
  }

  if (!isForced) await untilDrawn(kit, kit.ownerOf(job.scene.id, projectId), token)
  const before = current()
  const { art, input } = styleOf(before)
  // What was written since the start of the run stays.
  const isRewritten =
    job.isRewritten &&
    !isReferenceOnlyStyleMode(input.family) &&
    before.visualDescription === job.scene.visualDescription
  if (isRewritten || sceneLacksVisualDescription(before, input.family))
    await descriptions.generateVisualForScene(before, art, input, token)

  // The author may have ordered the picture while the text was written.
  if (!isForced) await untilDrawn(kit, kit.ownerOf(job.scene.id, projectId), token)
  const scene = current()
  if (!isForced && scene.sceneImages.length > 0) return undefined
  const made = await generateSceneImage(kit, { scene, mode, ...styleOf(scene), baseImagePath, parent: token })
  return made.addedImages.at(-1) ?? made.images[0]
}

export function useSceneBatch(kit: AssetKit, families: SceneFamilies, descriptions: SceneDescriptions) {
  const { store, message } = kit
  const dialog = useAssetBatch(kit)
  const scopeFamilyId = ref('')
  const checkedFamilyIds = ref<string[]>([])
  const imageMode = ref<SceneImageMode>('single')
  /** Whether the descriptions that are there are written anew. */
  const rewrites = ref(false)
  /** The job that got its turn last. */
  const phase = ref('')
  const choice = computed(() => ({
    mode: dialog.mode,
    scopeFamilyId: scopeFamilyId.value,
    checkedFamilyIds: checkedFamilyIds.value,
  }))
  const plans = computed(() => {
    const isMeant = ({ id }: SceneLocationRecord) => dialog.mode !== 'undrawn' || dialog.undrawn.includes(id)
    return buildSceneBatchFamilyPlans(store, choice.value).map(({ family, bases, derived }) => ({
      family,
      bases: bases.filter(isMeant),
      derived: derived.filter(isMeant),
    }))
  })
  const targets = computed(() => plans.value.flatMap(({ bases, derived }) => [...bases, ...derived]))
  /** Only then is there anything to choose. */
  const hasDescriptions = computed(() =>
    plans.value.some(
      ({ family, bases, derived }) =>
        !isReferenceOnlyStyleMode(family) && [...bases, ...derived].some((scene) => scene.visualDescription.trim()),
    ),
  )

  /** In how many of the ordered pictures the description, kept or yet to be written, lays out four panels. */
  const fourViewCount = computed(() => {
    if (imageMode.value !== 'single' || isMwMidjourneyImageModel(store.appSettings.imageModel)) return 0
    const isForced = dialog.mode !== 'missing'
    return plans.value
      .flatMap(({ family, bases, derived }) => [...bases, ...derived].map((scene) => ({ scene, family })))
      .filter(({ scene, family }) => {
        const isRewritten = isForced && rewrites.value && !isReferenceOnlyStyleMode(family)
        const isDrawn = isForced || scene.sceneImages.length === 0
        return isRewritten || sceneLacksVisualDescription(scene, family)
          ? isDrawn && store.sceneGraphAutoModeEnabled
          : isDrawn && hasSceneGraphAutoSections(scene.visualDescription)
      }).length
  })

  function open(): void {
    const { opened } = families
    if (opened?.scenes.length === 0) return void message.warning('当前场景族组没有可生成的图鉴资产')
    scopeFamilyId.value = opened?.id ?? ''
    checkedFamilyIds.value = opened ? [opened.id] : []
    imageMode.value = 'single'
    rewrites.value = false
    dialog.open()
  }

  function jobOf(scene: SceneLocationRecord): Job {
    const input = captureSceneGenerationInput(kit, scene)
    const art = sceneArtGenerationContext(scene, input)
    const isForced = dialog.mode !== 'missing'
    return { scene, input, art, mode: imageMode.value, isForced, isRewritten: isForced && rewrites.value }
  }

  /** All families go side by side through one gate. In each the bases come first. */
  async function runPlans(run: BatchRun): Promise<void> {
    const gate = createGate(dialog.concurrency)
    const pictures = new Map<string, string | undefined>()
    const failedBases = new Set<string>()

    const runJob = (job: Job, kind: string, baseImagePath?: string) =>
      gate.run(() =>
        run.step(job.scene, async () => {
          phase.value = `${kind}：${job.scene.name}`
          pictures.set(job.scene.id, await runSceneBatchJob(kit, descriptions, run, job, baseImagePath))
        }),
      )

    async function runBase(job: Job): Promise<void> {
      const kind = job.scene.id === job.input.family?.baseSceneId ? '族组基础图' : '空间基础图'
      if (!(await runJob(job, kind))) failedBases.add(job.scene.id)
    }

    function runDerived(job: Job): Promise<boolean> {
      const baseId = resolveExplicitSceneBaseId(job.scene)
      if (!failedBases.has(baseId)) return runJob(job, '变化状态', pictures.get(baseId))
      return run.step(job.scene, () => Promise.reject(new Error('依赖的基础图生成失败，变化状态已跳过')))
    }

    const work = plans.value.map(({ bases, derived }) => ({ bases: bases.map(jobOf), derived: derived.map(jobOf) }))
    await Promise.all(
      work.map(async ({ bases, derived }) => {
        await Promise.all(bases.map(runBase))
        if (!run.token.canceled) await Promise.all(derived.map(runDerived))
      }),
    )
    phase.value = ''
  }

  async function start(): Promise<void> {
    if (dialog.mode === 'families' && checkedFamilyIds.value.length === 0)
      return void message.warning('请至少勾选一个要重新生成的场景族组')
    const scope = resolveBatchScopeLabel(store.sceneFamilies, choice.value)
    const isFilling = dialog.mode === 'missing'
    const what = `${isFilling ? '补齐' : '重新生成'}${scope}的${imageMode.value === 'single' ? '场景图片' : '九宫格分镜板'}`
    await dialog.run(
      {
        label: '批量生成场景图',
        description: `正在按依赖顺序和 ${dialog.concurrency} 个全局并发${what}`,
        entityIds: targets.value.map(({ id }) => id),
        subject: scope,
        isRenewal: !isFilling,
        makesNoCovers: imageMode.value !== 'single',
        nothing: scope + (isFilling ? '都已有视觉描述和场景图片' : '没有可生成的图鉴资产'),
        success: `${scope}视觉和图片已批量生成完成`,
        failed: (count) => ({
          entry: `${count} 个任务生成失败或被跳过`,
          warning: `${scope}批量生成完成，${count} 个任务失败或被跳过`,
        }),
      },
      runPlans,
    )
  }

  return proxyRefs({
    dialog,
    scopeFamilyId,
    checkedFamilyIds,
    imageMode,
    rewrites,
    hasDescriptions,
    fourViewCount,
    phase,
    targets,
    open,
    start,
  })
}

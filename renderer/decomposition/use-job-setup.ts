// What the author chooses for a new job.
import { choose, useConfirm } from '@renderer/design/confirm'
import { doubleReadingQuestion, isExtractionReading } from '@renderer/extraction/double-reading'
import { pendingChapters } from '@renderer/extraction/use-asset-extraction'
import { useTargetSearch } from '@renderer/extraction/use-target-search'
import { readLongTextProjectChapters } from '@renderer/long-text-decomposition/project-chapters'
import { useAppStore } from '@renderer/store'
import type { AssetTopic, DecompositionModel, JobInput } from '@shared/decomposition/types'
import { ASSET_TOPICS, isFinished } from '@shared/decomposition/units'
import { knownAssetsOf } from '@shared/extraction/asset-finder'
import { deletedAmong } from '@shared/extraction/deletions'
import { knownCardsOf } from '@shared/extraction/known-cards'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { unitWordsOf } from '@shared/text/unit-words'
import { errorMessage } from '@shared/values'
import { computed, reactive, shallowRef, watch } from 'vue'
import { sendDecomposition } from './client'
import type { AssetDecomposition } from './use-asset-decomposition'

const NAMED_ASSETS = 6
const TEST_MODEL = { modelId: 'faux', displayName: 'Faux（测试）', contextWindow: 128_000, maxOutputTokens: 8000 }

interface SetupForm {
  mode: JobInput['extractionMode']
  topics: AssetTopic[]
  targetedTopic: AssetTopic
  from: number | null
  to: number | null
  reading?: string
  integration?: string
  autoContinue: boolean
  isTest: boolean
  isLoading: boolean
  notice: string
}

export type JobSetup = ReturnType<typeof useJobSetup>

export function useJobSetup(projectId: string, jobs: AssetDecomposition) {
  const store = useAppStore()
  const confirm = useConfirm()
  const form = reactive<SetupForm>({
    mode: 'full',
    topics: [...ASSET_TOPICS],
    targetedTopic: 'characters',
    from: 1,
    to: 1,
    autoContinue: false,
    isTest: false,
    isLoading: false,
    notice: '',
  })
  const chapters = shallowRef<LongTextSourceChapter[]>([])
  const cloudModels = shallowRef<DecompositionModel[]>([])
  const models = computed((): DecompositionModel[] => (form.isTest ? [TEST_MODEL] : cloudModels.value))

  const inRange = computed(() => chapters.value.slice((form.from ?? 1) - 1, form.to ?? undefined))
  const search = useTargetSearch(
    () => projectId,
    () => inRange.value,
  )
  const topics = computed(() =>
    ASSET_TOPICS.filter((topic) =>
      form.mode === 'gap-fill' ? topic === form.targetedTopic : form.topics.includes(topic),
    ),
  )
  const chosen = computed(() => {
    if (form.mode === 'full') return inRange.value
    if (form.mode === 'incremental') return pendingChapters(store, form.topics, chapters.value)
    const located = new Set(search.location.value?.chapterIds)
    return chapters.value.filter(({ id }) => located.has(id))
  })

  watch(models, (offered) => {
    const preferred = offered.find(({ displayName }) => /审阅|提取专用/.test(displayName)) ?? offered[0]
    for (const role of ['reading', 'integration'] as const) {
      if (!offered.some(({ modelId }) => modelId === form[role])) form[role] = preferred?.modelId
    }
  })

  const tell = (error: unknown) => void (form.notice = errorMessage(error, '资产拆解操作失败'))

  async function loadModels(): Promise<void> {
    if (!form.isTest && cloudModels.value.length === 0)
      cloudModels.value = await sendDecomposition({ operation: 'models' })
  }
  watch(
    () => form.isTest,
    () => loadModels().catch(tell),
  )

  async function load(): Promise<void> {
    if (!store.currentProject) throw new Error('请先打开一个作品')
    const { state } = jobs
    await jobs.loadJobs().catch(() => {})
    const unfinished = state.jobs.find((job) => !isFinished(job))
    if (unfinished && !state.job) await jobs.loadJob(unfinished.id)

    const isWorking = state.running || state.jobs.some(({ status }) => status === 'running')
    if (form.isTest || isWorking) await store.refreshProjectAssets(projectId)
    else await jobs.repairAssets()
    chapters.value = await readLongTextProjectChapters(store, projectId)
    Object.assign(form, { from: 1, to: Math.max(1, chapters.value.length) })
    const { length } = pendingChapters(store, form.topics, chapters.value)
    if (form.mode === 'full' && length > 0 && length < chapters.value.length) form.mode = 'incremental'
    await loadModels()
  }

  async function whileLoading(work: () => Promise<unknown>): Promise<void> {
    if (form.isLoading) return
    Object.assign(form, { isLoading: true, notice: '' })
    await work().catch(tell)
    form.isLoading = false
  }

  function snapshot(id: string | undefined): DecompositionModel {
    const model = models.value.find(({ modelId }) => modelId === id)
    if (!model) throw new Error('请选择可用模型')
    return { ...model, thinkingLevel: 'high' }
  }

  function input(): JobInput {
    return {
      projectId,
      projectTitle: `${form.isTest ? '[测试] ' : ''}${store.currentProject?.title ?? ''}`,
      chapters: chosen.value.map((chapter) => ({ ...chapter, order: chapters.value.indexOf(chapter) + 1 })),
      range: { start: 1, end: chapters.value.length },
      extractionMode: form.mode,
      selectedTopics: topics.value,
      ...(form.mode === 'gap-fill' && { targetedTopic: form.targetedTopic, targetedAsset: search.request.value }),
      knownCards: knownCardsOf(store.getProjectWorkspace(projectId), topics.value),
      models: { reading: snapshot(form.reading), integration: snapshot(form.integration) },
      autoContinue: form.autoContinue,
      ...(form.isTest && { faux: true, dryRun: true }),
    }
  }

  /** Without the list of names nobody else asks. Undefined when the job isn't to start. */
  async function takesDeleted(): Promise<boolean | undefined> {
    const workspace = store.getProjectWorkspace(projectId)
    const { deleted } = workspace.assetExtractionState
    const known = knownAssetsOf(workspace)
    const names = topics.value.flatMap((topic) =>
      deletedAmong(topic, Object.values(deleted?.[topic] ?? {}), known, deleted).map(({ name }) => name),
    )
    if (!form.autoContinue || form.isTest || form.mode === 'gap-fill' || names.length === 0) return false
    const answer = await choose(confirm, {
      title: '删除过的资产',
      content: `图鉴里删除过 ${names.length} 项：${names.slice(0, NAMED_ASSETS).join('、')}${names.length > NAMED_ASSETS ? '等' : ''}。这次跳过名册确认，正文里再读到它们时，要加回图鉴吗？`,
      positiveText: '加回图鉴',
      negativeText: '不加',
    })
    return answer && answer === 'positive'
  }

  /** One click must not pay for a whole book again. */
  async function mayRepeat(): Promise<boolean> {
    const { length } = chosen.value
    const ids = chosen.value.map(({ id }) => id)
    if (!form.isTest && (await isExtractionReading(projectId, topics.value, ids)))
      return confirm(doubleReadingQuestion('“从正文提取”'))
    const known = length - pendingChapters(store, topics.value, chosen.value).length
    if (form.isTest || form.mode !== 'full' || known === 0) return true
    const { counter } = unitWordsOf(store.currentProject?.projectKind)
    return confirm({
      title: '重新拆解',
      content: `所选 ${length} ${counter}中有 ${known} ${counter}已经提取过，正文没有改动。重新拆解会让 AI 再读一遍，并再次计费。`,
      positiveText: '重新拆解',
    })
  }

  return {
    form,
    chapters,
    chosen,
    search,
    models,
    canStart: computed(() => !form.isLoading && topics.value.length > 0 && chosen.value.length > 0),
    open: () => whileLoading(load),
    refreshAssets: () =>
      whileLoading(async () => {
        const skipped = await jobs.repairAssets()
        if (skipped > 0) form.notice = `${skipped} 张资产已有手工修改，已保留；其余资产已刷新。`
      }),
    async start(): Promise<void> {
      form.notice = ''
      try {
        if (!(await mayRepeat())) return
        const takesDeletedAgain = await takesDeleted()
        if (takesDeletedAgain !== undefined) await jobs.start({ ...input(), takesDeleted: takesDeletedAgain })
      } catch (error) {
        tell(error)
      }
    },
  }
}

import { choose, useConfirm } from '@renderer/design/confirm'
import { useClock } from '@renderer/platform/elapsed'
import { useAppStore } from '@renderer/store'
import type {
  LongTextAttemptDiagnostic,
  LongTextAttemptRecord,
  LongTextJobSummary,
  LongTextResultRecord,
  LongTextUnitRecord,
} from '@shared/long-text-decomposition/records'
import { SOURCE_CHANGED } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, errorMessage } from '@shared/values'
import { computed, type Ref, ref, watch } from 'vue'
import { controlLongTextJob, type LongTextControl, longTextCommand, readLongTextResult } from '../client'
import { accessOf, isLongTextJobActive } from '../jobs'
import { readJobChapters } from '../project-chapters'
import { documentsOfOtherJobs } from '../reference-jobs'
import { isUnitFailed, longTextUnitRetryState, orderLongTextUnits } from '../units'
import { useLatest } from './use-latest'
import { useTaskLists } from './use-task-lists'

const changedTextQuestion = {
  title: '正文改动过，仍然继续',
  content:
    '任务开始之后，作品的正文改动过。可以按开始时的正文读完，已经付费读过的章节不会作废；改动过的章节，之后用“新增或改动”再提取一次。',
  positiveText: '按原来的正文继续',
  negativeText: '返回',
}

type Job = Readonly<Ref<LongTextJobSummary>>

export type Task = ReturnType<typeof useTask>

/** One unit with its attempts, and either its result or why an attempt failed. */
function useUnitDetail(job: Job, { units }: ReturnType<typeof useTaskLists>) {
  const access = accessOf(job.value)
  const selectedUnitId = ref('')
  const selectedUnit = computed(() => units.value.get(selectedUnitId.value))
  const result = useLatest<LongTextResultRecord>()
  const diagnostic = useLatest<LongTextAttemptDiagnostic>()
  const diagnosedAttemptId = ref('')

  function hideDiagnostic(): void {
    diagnostic.clear()
    diagnosedAttemptId.value = ''
  }

  function viewResult(resultId: string | undefined): void {
    result.clear()
    if (resultId) void result.load(() => readLongTextResult(access, resultId))
  }

  function viewDiagnostic({ id: attemptId, unitId }: LongTextAttemptRecord): void {
    diagnostic.clear()
    diagnosedAttemptId.value = attemptId
    void diagnostic.load(async () => {
      const found = await longTextCommand({ operation: 'diagnostic', ...access, attemptId })
      if (!found) throw new Error('该次尝试没有可读取的失败诊断。')
      if (found.jobId !== access.jobId || found.unitId !== unitId || found.attemptId !== attemptId)
        throw new Error('失败诊断与当前调用不匹配，请重新打开任务')
      return found
    })
  }

  watch(selectedUnitId, hideDiagnostic)
  watch(() => (selectedUnit.value?.status === 'done' ? selectedUnit.value.resultId : undefined), viewResult)
  return { selectedUnitId, selectedUnit, result, diagnostic, diagnosedAttemptId, viewDiagnostic, hideDiagnostic }
}

/** One control at a time. */
function useControls(job: Job) {
  const store = useAppStore()
  const confirm = useConfirm()
  const access = accessOf(job.value)
  const acting = ref(false)
  const controlError = ref('')
  const publicationMessage = ref('')

  async function act(work: () => Promise<unknown>): Promise<void> {
    if (acting.value) return
    acting.value = true
    controlError.value = ''
    await work().catch((error) => (controlError.value = errorMessage(error, '长文操作失败')))
    acting.value = false
  }

  const control = (sent: LongTextControl, allowUnknownRetry = false) =>
    act(async () => {
      const goesOn = sent.operation === 'resume' || sent.operation === 'retry'
      const chapters = goesOn ? await readJobChapters(store, job.value) : undefined
      const send = (keepsSource = false) =>
        controlLongTextJob(access, sent, { allowUnknownRetry, keepsSource, chapters })
      await send().catch(async (error) => {
        if (!chapters || errorMessage(error) !== SOURCE_CHANGED || !(await confirm(changedTextQuestion))) throw error
        await send(true)
      })
    })

  /** What the job would pay for beyond what its author knows of. */
  function extraCosts() {
    const { status, counts, error = '', configuration } = job.value
    if (configuration.targetedConsent === 'asked') {
      return {
        title: '继续读这些正文？',
        content: `${error}\n不读也可以：只用已经读过的正文写卡。`,
        positiveText: '继续读',
        negativeText: '只用读过的',
      }
    }
    if (status !== 'blocked' || counts.unknown === 0) return undefined
    // After many pauses nobody should have to agree to each of the requests that these cut off.
    return {
      title: '重试全部待核实的请求？',
      content: `有 ${counts.unknown} 个请求在中断前已经发给模型，没有收到答复，可能已经计费。重试会再次计费；已保存的成果都保留。`,
      positiveText: '一起重试',
      negativeText: '只继续其他部分',
    }
  }

  async function resume(): Promise<void> {
    const question = extraCosts()
    const answer = question && (await choose(confirm, question))
    if (!question || answer) await control({ operation: 'resume' }, answer === 'positive')
  }

  async function retry(unit: LongTextUnitRecord): Promise<void> {
    if (longTextUnitRetryState(unit, job.value.maxAttempts).disabled) return
    const isUnknown = unit.status === 'submission_unknown'
    const question = {
      title: '重试待核实请求',
      content: '上次请求可能已被模型服务受理。重新调用可能再次产生费用；已保存的其他成果会保留。',
      positiveText: '新建一次尝试',
      negativeText: '返回',
    }
    if (!isUnknown || (await confirm(question))) await control({ operation: 'retry', unitId: unit.id }, isUnknown)
  }

  const skip = (unitId: string) => control({ operation: 'retry', unitId, skips: true })

  async function cancel(): Promise<void> {
    const isUnfinished = job.value.status !== 'awaiting_review' && job.value.counts.saved > 0
    const rereading = isUnfinished ? '重新提取时，已经读过的章节要再读一遍、再付一次费；只想停一停，请用“暂停”。' : ''
    const isAgreed = await confirm({
      title: '取消任务并释放占用',
      content: `“${job.value.title}”取消后不能再继续。已入库的资产和等待审核的候选都保留，已保存的成果仍可在这里查看。${rereading}`,
      positiveText: '取消任务',
      negativeText: '返回',
      danger: true,
    })
    if (isAgreed) await control({ operation: 'cancel' })
  }

  /** Left beside the new ones, they come first wherever the work is read. */
  async function offerToReplaceEarlier(): Promise<void> {
    const earlier = documentsOfOtherJobs(job.value)
    const isReplaced =
      earlier.length > 0 &&
      (await confirm({
        title: '替换之前的拆书文档',
        content: `这部作品还有 ${earlier.length} 篇之前采纳的完整拆书文档。都留着的话，写作时新旧两份会一起参考。`,
        positiveText: '删除之前的',
        negativeText: '都保留',
        danger: true,
      }))
    if (isReplaced) store.removeKnowledgeDocuments(earlier.map(({ id }) => id))
  }

  const adoptReference = (resultId: string) =>
    act(async () => {
      const { configuration, source } = job.value
      const { documents } = await longTextCommand({
        operation: 'publish-reference',
        ...access,
        resultId,
        referenceWorkId: configuration.referenceWorkId ?? '',
        expectedSourceHash: source.hash,
      })
      store.mergeKnowledgeDocuments(documents)
      publicationMessage.value = `已采纳 ${documents.length} 篇参考拆书文档。人物、场景和道具仍需各自审核。`
      await offerToReplaceEarlier()
    })

  return { acting, controlError, publicationMessage, control, resume, retry, skip, cancel, adoptReference }
}

/** The panel's state for one job. Another job gets a state of its own, so no late answer can reach the wrong one. */
export function useTask(job: Job) {
  const lists = useTaskLists(job)
  const detail = useUnitDetail(job, lists)
  const taskFilter = ref<'all' | 'failed' | { title: string; unitIds: string[] }>('all')
  const ordered = computed(() => orderLongTextUnits(lists.units.value.values()))
  const failedUnits = computed(() => ordered.value.filter(isUnitFailed))

  const shownUnits = computed(() => {
    const filter = taskFilter.value
    if (typeof filter === 'string') return filter === 'all' ? ordered.value : failedUnits.value
    // With the block that reads for them.
    const ids = new Set(filter.unitIds.flatMap((id) => [id, lists.units.value.get(id)?.input?.managedBy]))
    return ordered.value.filter(({ id }) => ids.has(id))
  })

  function showFailedTasks(): void {
    lists.activeTab.value = 'units'
    taskFilter.value = 'failed'
    // A coordinator fails with any of its units, and its own retry gets none of them further.
    const cause = failedUnits.value.find(({ kind }) => kind !== 'coordinator') ?? failedUnits.value[0]
    detail.selectedUnitId.value = cause?.id ?? ''
  }

  const isReferenceJob = computed(() => !!job.value.configuration.referenceWorkId)
  return {
    job,
    ...lists,
    ...detail,
    ...useControls(job),
    taskFilter,
    shownUnits,
    failedUnits,
    showFailedTasks,
    now: useClock(() => isLongTextJobActive(job.value)),
    /** The finished unit whose documents can be adopted. */
    referenceUnit: computed(() =>
      ordered.value.find(({ input, resultId }) => isReferenceJob.value && resultId && input?.topic === 'reference'),
    ),
    canAdopt: computed(() => isReferenceJob.value && asRecord(detail.result.value?.data).topic === 'reference'),
  }
}

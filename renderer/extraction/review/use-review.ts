// The course of a review, the same for every kind: publish, edit, complete.
import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import { type AssetExtractionReview, isEmptyReview } from '@shared/extraction/review/draft'
import type { KnownCards } from '@shared/extraction/review/known-cards'
import { preserveExtractionEdits, type ReviewRow } from '@shared/extraction/review/rows'
import type { AssetExtractionType } from '@shared/extraction/types'
import { ASSET_EXTRACTION_LABELS, type AssetExtractionView, describeKnownCards } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import { underPresentTitles } from '@shared/workspace/titled-chapters'
import { useMessage } from 'naive-ui'
import { computed, ref, watch } from 'vue'
import type { AssetExtractionHandle } from '../types'
import { type DraftAccess, useWorkingDraft } from './working-draft'

const ROW_LISTS = ['candidates', 'appearances', 'familyCandidates'] as const
type RowList = (typeof ROW_LISTS)[number]
type Rows = Pick<AssetExtractionReview, RowList>
type DraftFrame = Omit<AssetExtractionReview, RowList>

interface ReviewKind<Draft> extends DraftAccess<Draft> {
  assetType: AssetExtractionType
  clear(requestId: number, projectId: string): Promise<void>
  /** The draft of a view, before any edit. */
  generate(view: AssetExtractionView, frame: DraftFrame): Draft
  /** The draft with its targets among the cards as they are now. */
  retarget(draft: Draft): Draft
  /** Set where all candidates are cards that gain nothing. */
  known(draft: Draft): KnownCards | undefined
  /** Writes the chosen rows, and says what it wrote, if anything. Throws a sentence before it has changed a thing. */
  write(draft: Draft): string | Promise<string>
}

export type Review<Draft extends AssetExtractionReview = AssetExtractionReview> = ReturnType<typeof useReview<Draft>>

export function useReview<Draft extends AssetExtractionReview>(job: AssetExtractionHandle, kind: ReviewKind<Draft>) {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const label = ASSET_EXTRACTION_LABELS[kind.assetType]
  const { draft, edit, flush } = useWorkingDraft(kind, (error) =>
    message.error(`审核草稿保存失败：${errorMessage(error)}`),
  )
  const visible = ref(false)
  const isCompleting = ref(false)
  const isWaiting = computed(() => !!draft.value && !isEmptyReview(draft.value))
  const ensureLoaded = store.ensureAssetExtractionReviewsLoaded
  let baseline: Draft | undefined

  const underTodaysTitles = <Read extends Draft | AssetExtractionView>(read: Read) =>
    underPresentTitles(read, store.getProjectWorkspace(read.projectId).chapters)
  const retarget = (waiting: Draft) => kind.retarget(underTodaysTitles(waiting))

  async function publish(read: AssetExtractionView): Promise<void> {
    await ensureLoaded()
    const view = underTodaysTitles(read)
    const held = isWaiting.value && draft.value ? underTodaysTitles(draft.value) : undefined
    if (view.projectId !== store.selectedProjectId || (held && held.runId !== view.id)) return
    const generated = kind.generate(view, {
      requestId: held?.requestId ?? 0,
      runId: view.id,
      startedAt: view.startedAt,
      projectId: view.projectId,
      projectTitle: store.currentProject?.title ?? '',
      progressDone: view.success,
      progressTotal: view.total,
      processedChapters: view.processedChapters,
      error: view.error,
    })
    const before = baseline?.runId === view.id ? underTodaysTitles(baseline) : undefined
    const rows: Partial<Rows> = {}
    for (const list of ROW_LISTS)
      if (generated[list]) rows[list] = preserveExtractionEdits(generated[list], held?.[list], before?.[list])
    baseline = generated
    await kind.save({ ...generated, ...rows })
  }

  /** Changes one row, or without a key all rows of the list. What the author has once deleted is not selected with them. */
  function editRows<List extends RowList>(
    list: List,
    key: string | undefined,
    fields: Partial<NonNullable<Draft[List]>[number]> | Partial<ReviewRow>,
  ): void {
    if (!draft.value || isCompleting.value) return
    const marks = {
      ...('selected' in fields && { selectedEdited: true }),
      ...('mergeTargetId' in fields && { targetEdited: true }),
      ...('tags' in fields && { tagsEdited: true }),
      ...('currentState' in fields && { stateEdited: true }),
    }
    const change = { ...marks, ...fields }
    const isMeant = (row: ReviewRow) =>
      key === undefined ? !('selected' in fields && fields.selected && row.wasDeleted) : row.key === key
    const rows = draft.value[list]?.map((row) => (isMeant(row) ? { ...row, ...change } : row))
    edit({ ...draft.value, [list]: rows })
  }

  /** In this order, so that no failure loses a candidate: the draft goes last. */
  async function finish({ projectId, runId, requestId, processedChapters }: Draft): Promise<void> {
    store.markAssetExtractionChapters(kind.assetType, processedChapters, projectId)
    await persistResults('图谱保存失败')
    await job.acknowledge(runId)
    await kind.clear(requestId, projectId)
  }

  /**
   * Each browser has a draft of its own. When the review was finished in another one, what its author has left out or
   * rewritten there comes back only if he says so.
   */
  async function isToBeWritten({ runId, requestId, projectId }: Draft): Promise<boolean> {
    await job.refresh().catch(() => undefined)
    const run = job.run.value
    if (!runId || run?.id !== runId || run.status === 'running' || run.reviewPending) return true
    let isWanted = false
    await confirm({
      title: '这批候选已经审核过',
      content: `审核已在别处完成，结果在图鉴里。仍然写入的话，本页勾选的候选会再并入一次，那边没有选的也会加进去。`,
      positiveText: '仍然写入',
      negativeText: '丢弃本页草稿',
      accept() {
        isWanted = true
        return true
      },
      async acceptOther() {
        await kind.clear(requestId, projectId)
        return true
      },
    })
    return isWanted
  }

  async function complete(): Promise<void> {
    const reviewed = draft.value
    if (isCompleting.value || !reviewed) return
    if (isEmptyReview(reviewed)) return void message.warning('本次没有成功扫描的正文，无法完成审核')
    flush()
    isCompleting.value = true
    let summary: string
    try {
      if (!(await isToBeWritten(reviewed))) {
        isCompleting.value = false
        return
      }
      summary = await kind.write(retarget(kind.stored() ?? reviewed))
    } catch (error) {
      isCompleting.value = false
      return void message.warning(errorMessage(error))
    }

    try {
      await finish(reviewed)
      const checked = `完成 ${reviewed.processedChapters.length} 个正文检查`
      const outcome = summary ? `${summary}；${checked}` : `已${checked}，未写入${label}`
      message.success(outcome + (reviewed.error ? '；失败正文仍保留为待扫描' : ''))
    } catch (error) {
      console.error('[asset-extraction] completing the review failed:', error)
      message.error('图谱或审核状态保存失败，候选已保留，请重试保存')
    } finally {
      isCompleting.value = false
    }
  }

  /** Where nothing is to be decided, nobody is asked. */
  async function completeKnown({ library, names }: KnownCards, reviewed: Draft): Promise<void> {
    const { projectId, processedChapters } = reviewed
    isCompleting.value = true
    try {
      store.updateProjectWorkspace(projectId, (held) => ({ ...held, ...library }))
      await finish(reviewed)
      message.success(`${describeKnownCards(names, label)}；完成 ${processedChapters.length} 个正文检查`)
    } catch (error) {
      console.error('[asset-extraction] completing the review failed:', error)
      visible.value = due() !== ''
    } finally {
      isCompleting.value = false
    }
  }

  function show(): void {
    const waiting = due() ? draft.value : undefined
    const isWhole = !waiting?.error && !job.resumable.value
    const known = waiting && isWhole && !isCompleting.value ? kind.known(retarget(waiting)) : undefined
    if (waiting && known) void completeKnown(known, waiting)
    else visible.value = waiting !== undefined
  }

  // A draft shows itself once: when the panel finds it, and each time its run comes to rest.
  const due = () => (isWaiting.value && !job.busy.value ? `${draft.value?.projectId}:${draft.value?.requestId}` : '')
  const isRunKnown = ref(false)
  const noteRun = () => (isRunKnown.value = true)
  job.refresh().then(noteRun, noteRun)
  watch([due, isRunKnown], () => isRunKnown.value && show())
  watch(visible, (isShown) => {
    flush()
    if (isShown && draft.value) edit(retarget(draft.value))
  })
  ensureLoaded().catch((error) => message.error(`审核草稿读取失败：${errorMessage(error)}`))

  return {
    label,
    draft,
    visible,
    isCompleting,
    isWaiting,
    /** What the project calls a chapter. */
    unit: computed(() => (store.currentProject?.projectKind === 'short-drama' ? '分集' : '章节')),
    publish,
    ensureLoaded,
    editRows,
    complete,
    open(): void {
      visible.value = due() !== ''
    },
    close(): void {
      visible.value = false
    },
    async clearEmptyDraft(): Promise<void> {
      await ensureLoaded()
      if (draft.value && !isWaiting.value) await kind.clear(draft.value.requestId, draft.value.projectId)
    },
  }
}

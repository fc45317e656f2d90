import { readLongTextProjectChapters } from '@renderer/long-text-decomposition/project-chapters'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { renamedIn } from '@shared/episodes/name-index'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { AssetExtractionCommand, AssetExtractionKey, AssetExtractionView } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { sendCommand, trackRun } from './commands'
import { buildExtractionContext } from './contexts'
import { extractionProgressText } from './progress'
import type { AssetExtractionHandle, ExtractionReview, ExtractionStartInput } from './types'

const BACKSTOP_POLL_MS = 2000
const UNREADABLE = '无法读取提取进度'

const versionOf = ({ id, revision }: AssetExtractionView) => `${id}:${revision}`
const logFailure = (error: unknown) => console.error('[asset-extraction]', error)

/** Follows the open project's run of one asset type, and hands each new view to `publish` once, in order. */
export function useRunExtraction(
  assetType: AssetExtractionType,
  publish: ExtractionReview['publish'],
): AssetExtractionHandle {
  const store = useAppStore()
  const run = shallowRef<AssetExtractionView>()
  const readError = ref('')
  /** While this is set nothing is published; `resume` tries again. */
  const draftError = ref('')
  const starting = ref(false)
  const busy = computed(() => starting.value || run.value?.status === 'running')
  let queue = Promise.resolve()
  /** Rises with whatever makes a read that is under way out of date. */
  let version = 0
  let published = ''
  let disposed = false

  const currentKey = (): AssetExtractionKey => ({ projectId: store.selectedProjectId, assetType })
  const isCurrent = (key: AssetExtractionKey) =>
    !disposed && key.projectId === store.selectedProjectId && key.assetType === assetType
  const waitingRun = () => store.waitingExtractionReview(assetType)?.runId

  async function accept(view: AssetExtractionView): Promise<void> {
    if (!isCurrent(view)) return
    const shown = run.value
    readError.value = view.revision < 0 ? view.error || UNREADABLE : ''
    if (readError.value) {
      run.value = shown && { ...shown, status: 'paused', error: readError.value }
      return
    }
    const revisionShown = shown?.id === view.id ? shown.revision : -1
    if (view.revision < revisionShown) return
    // A retry is told by an event only: a poll of the same revision must not take that back.
    const keepsRetryNote = view.revision === revisionShown && shown?.description.startsWith(`${view.description} · `)
    if (!keepsRetryNote) run.value = view
    if (draftError.value || !view.reviewPending || versionOf(view) === published) return
    await publish(view)
    // While another run's draft waits, this one's candidates stay with the run.
    const draftRun = waitingRun()
    if (isCurrent(view) && (!draftRun || draftRun === view.id)) published = versionOf(view)
  }

  /** What cannot be saved is not worth paying for: the run waits. */
  function stopAfterFailedDraft({ projectId }: AssetExtractionView, error: unknown): void {
    console.error('[asset-extraction] review projection failed:', error)
    if (isCurrent({ projectId, assetType })) draftError.value = `审核草稿保存失败：${errorMessage(error)}`
    sendCommand(store, { operation: 'pause', projectId, assetType }).catch(() => undefined)
  }

  function enqueue(view: AssetExtractionView | undefined): Promise<void> {
    if (view) queue = queue.then(() => accept(view)).catch((error) => stopAfterFailedDraft(view, error))
    return queue
  }

  async function command(sent: AssetExtractionCommand): Promise<AssetExtractionView | undefined> {
    const view = await sendCommand(store, sent)
    version++
    await enqueue(view)
    return view
  }

  async function read(key: AssetExtractionKey, failure: string): Promise<AssetExtractionView | undefined> {
    const reading = isCurrent(key) ? ++version : -1
    const isFresh = () => reading === version && isCurrent(key)
    try {
      const view = await sendCommand(store, { operation: 'get', ...key }, failure)
      if (isFresh() && view) void enqueue(view)
      else if (isFresh()) {
        run.value = undefined
        readError.value = ''
      }
      return view
    } catch (error) {
      if (isFresh()) readError.value = errorMessage(error, failure)
      throw error
    }
  }

  async function refresh(): Promise<void> {
    if (disposed || !store.selectedProjectId) return
    await read(currentKey(), UNREADABLE)
    await queue
  }

  const track = (key: AssetExtractionKey, sent: AssetExtractionCommand) =>
    trackRun(
      store,
      key,
      () => command(sent),
      () => read(key, '读取后台提取进度失败'),
    )

  const chapters = () => readLongTextProjectChapters(store, store.selectedProjectId)

  /** Another page may have begun a run since this one has looked, and a new one would take its place. */
  async function assertFree(): Promise<void> {
    await refresh()
    if (run.value?.status === 'running') throw new Error('该项目的同类提取正在运行')
    if (waitingRun()) throw new Error('请先审核已保存的候选；未完成任务可点击继续任务')
  }

  async function start({ targetedAsset, ...input }: ExtractionStartInput, goals = [assetType]): Promise<void> {
    if (goals.some((goal) => goal !== assetType) || targetedAsset) throw new Error('统一资产提取任务不可用')
    if (starting.value) return
    const key = currentKey()
    starting.value = true
    draftError.value = ''
    try {
      await assertFree()
      if (!isCurrent(key)) throw new Error('项目已切换，请重新开始提取')
      const context = buildExtractionContext(store, assetType)
      await track(key, { operation: 'start', input: { ...input, ...key, context } })
    } finally {
      starting.value = false
    }
  }

  async function resume(skips = false): Promise<void> {
    const key = currentKey()
    draftError.value = ''
    published = ''
    await refresh()
    if (draftError.value) throw new Error('审核草稿保存失败，请先重试保存')
    if (!isCurrent(key) || run.value?.status === 'completed') return
    try {
      await track(key, { operation: 'resume', ...key, chapters: await chapters(), skips, renamed: renamedIn(store) })
    } catch (error) {
      await refresh().catch(() => undefined)
      throw error
    }
  }

  async function acknowledge(runId: string | undefined): Promise<void> {
    if (!runId) return
    const key = currentKey()
    await queue
    if (run.value?.id !== runId) await refresh()
    if (!isCurrent(key)) throw new Error('项目或提取任务已变化，请切回来源项目后重试保存')
    const view = run.value
    // Another page has started a new run since, so nobody waits for the review of this one.
    if (view?.id !== runId) return
    // A review that failed only at its last step is completed a second time.
    if (!view.reviewPending) return
    if (draftError.value || published !== versionOf(view)) throw new Error('审核结果尚未保存，请先重试保存')
    await command({ operation: 'acknowledge', ...currentKey(), runId, revision: view.revision })
  }

  function followProject(): void {
    version++
    run.value = undefined
    readError.value = draftError.value = published = ''
    refresh().catch(logFailure)
  }

  const unsubscribe = platformApi.onAssetExtractionProgress(enqueue)
  const backstop = setInterval(() => busy.value && refresh().catch(logFailure), BACKSTOP_POLL_MS)
  watch(() => store.selectedProjectId, followProject, { immediate: true, flush: 'sync' })
  watch(waitingRun, (runId) => runId || refresh().catch(logFailure))
  onScopeDispose(() => {
    disposed = true
    clearInterval(backstop)
    unsubscribe()
  })

  return {
    run,
    backgroundJob: computed(() => undefined),
    recoveryError: computed(() => draftError.value || readError.value),
    busy,
    resumable: computed(() => run.value?.status === 'paused'),
    progressText: computed(() => (run.value ? extractionProgressText(run.value) : '')),
    chapters,
    start,
    resume,
    pause: async () => void (await command({ operation: 'pause', ...currentKey() })),
    acknowledge,
    refresh,
    openTask() {},
  }
}

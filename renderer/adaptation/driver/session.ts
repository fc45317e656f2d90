import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { withRunChange } from '@shared/adaptation/run-change'
import type { AdaptationRun, AdaptationStageId } from '@shared/adaptation/run-types'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { errorMessage } from '@shared/values'
import { computed, ref, shallowRef } from 'vue'
import { cloudFieldsRemoved } from '../steps/cloud-copy'
import type { AdaptationMessages } from './types'

/** Saves and job starts of all pages, also of those that were left. */
const unfinished = createKeyedSerialQueue()

/** Without a time it is read in any case. */
interface SavedRun {
  id: string
  updatedAt?: string
}

export type AdaptationSession = ReturnType<typeof createAdaptationSession>

/** The open run of one reference work, and its way to the disk. */
export function createAdaptationSession(referenceWorkId: string, messages: AdaptationMessages) {
  const store = useAppStore()
  const run = shallowRef<AdaptationRun>()
  const error = ref('')
  /** The newest state of every run that waits for its turn, so that states between are never sent. */
  const waiting = new Map<string, { run: AdaptationRun; saved: Promise<void> }>()
  /** Every run as the store was last known to have it. What differs from that was done here. */
  const stored = new Map<string, AdaptationRun>()

  /** Takes over what others have changed since `known`. Where the same was changed here, that stays. */
  function receive(known: AdaptationRun, current: AdaptationRun): void {
    const { id } = current
    stored.set(id, current)
    const brought = (held: AdaptationRun) => withRunChange(held, { base: known, own: current }, 'yields')
    const next = waiting.get(id)
    if (next) next.run = brought(next.run)
    // The author may have opened another run.
    if (run.value?.id === id) run.value = brought(run.value)
  }

  async function save(runId: string): Promise<void> {
    const sent = waiting.get(runId)?.run
    waiting.delete(runId)
    if (!sent) return
    const answer = await platformApi.saveAdaptationRun({ run: sent, base: stored.get(runId) })
    if (!answer.success) throw new Error(answer.error || '保存改编拆书运行记录失败')
    receive(sent, answer.result)
  }

  /** Reads what others have saved. What cannot be read now comes with the answer to the next save. */
  async function keepUp({ id: runId, updatedAt }: SavedRun): Promise<void> {
    const known = stored.get(runId)
    if (!known || known.updatedAt === updatedAt) return
    const answer = await platformApi.getAdaptationRun({ runId })
    if (answer.success && answer.result) receive(known, answer.result)
  }

  function persist(): Promise<void> {
    const held = run.value
    if (!held) return Promise.resolve()
    const saved = waiting.get(held.id)?.saved ?? unfinished.run(held.id, () => save(held.id))
    waiting.set(held.id, { run: held, saved })
    return saved
  }

  const report = (cause: unknown, fallback = '') => {
    error.value = errorMessage(cause, fallback)
  }

  /** Results of a step. They no longer match what was uploaded. */
  function change(next: (held: AdaptationRun) => AdaptationRun): void {
    if (run.value) run.value = next(cloudFieldsRemoved(run.value))
  }

  async function checkpoint(stage: AdaptationStageId | 'index', payload: object, chunkIndex = 0): Promise<void> {
    if (!run.value) return
    const { id: runId, sourceContentHash } = run.value
    const request = { runId, stage, chunkIndex, sourceContentHash, checkpointPayload: payload }
    const answer = await platformApi.saveAdaptationCheckpoint(request)
    if (answer.success) return
    throw Object.assign(new Error(answer.error || '保存改编拆书检查点失败'), { code: answer.code })
  }

  async function replace(next: AdaptationRun): Promise<void> {
    if (next === run.value) return
    run.value = next
    await persist()
  }

  return {
    store,
    referenceWorkId,
    messages,
    run,
    error,
    referenceWork: computed(() => store.referenceWorks.find(({ id }) => id === referenceWorkId)),
    /** A step runs in the page itself. */
    isWorking: ref(false),
    progress: ref(''),
    sourceText: shallowRef(''),
    sourceStale: ref(false),
    persist,
    /** Tells what has just been read from the store. */
    noteStored: (read: AdaptationRun) => void stored.set(read.id, read),
    /** Somebody has saved a run: this page, one that was left with a step under way, or another window. */
    keepUp: (saved: SavedRun) => unfinished.run(saved.id, () => keepUp(saved)),
    /** Saves the run unless it is the same. */
    replace,
    report,
    change,
    /** Changes the run and saves it. A failure is shown: the change would be gone at the next start. */
    changeAndSave(next: (held: AdaptationRun) => AdaptationRun): Promise<void> {
      change(next)
      return persist().catch(report)
    },
    checkpoint,
    /** Work whose outcome the next page has to see in the run that it loads. */
    finish: <T>(work: () => Promise<T>) => unfinished.run(`work:${referenceWorkId}`, work),
    othersFinished: unfinished.settled,
  }
}

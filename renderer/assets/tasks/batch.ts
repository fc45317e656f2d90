import { runSeries, type Series } from '@renderer/ai/series'
import { noteRenewed, noteUnrenewed } from '@renderer/ai/unrenewed'
import { endBatchWarning, warnOfBatch } from '@renderer/design/batch-warnings'
import { platformApi } from '@renderer/platform/api'
import type { AiTaskRun } from '@renderer/store/ai-tasks'
import { messagesOf } from '@renderer/store/other-work'
import { batchTaskKeyPrefix, createBatchTaskKey } from '@shared/assets/task-keys'
import { errorMessage } from '@shared/values'
import { computed, proxyRefs, ref, shallowRef, watch } from 'vue'
import { type Failure, withFailures } from '../failures'
import type { AssetKit } from '../kit'
import { publicationsOf } from '../library/publication'
import { type AiTaskCancellation, createAiTaskCancellation } from './cancellation'
import { earlierImagesOf, findUndrawn, offerNewCovers, resumeCoverOffer } from './new-covers'

export const BATCH_CONCURRENCIES = [1, 2, 3, 4, 5]

export interface BatchPlan {
  label: string
  description: string
  /** One per step of the progress. */
  entityIds: readonly string[]
  /** The word when there is no step. */
  nothing: string
  success: string
  /** The error of the task's entry, which without one ends as done, and how the closing warning begins. */
  failed(count: number): { entry?: string; warning: string }
  /** In place of the usual word after a stop. */
  stopped?: string
  /** In place of the usual warning that images wait for the team; nothing when none does. */
  waiting?(): string | undefined
  /** What has pictures is drawn anew as well. */
  isRenewal?: boolean
  /** Its pictures are boards, which stand for no entity. */
  makesNoCovers?: boolean
  /** Opens "…图片已生成，<n> 个等待团队同步"; by default the kind's label. */
  subject?: string
}

interface BatchItem {
  id: string
  name: string
}

export interface BatchRun {
  projectId: string
  /** The parent of every task of the run. */
  token: AiTaskCancellation
  /** One step of the progress. Its failure is noted, unless the run was stopped; answers whether it succeeded. */
  step(item: BatchItem, work: () => Promise<unknown>): Promise<boolean>
  /** One step per item, as many at a time as the author chose. */
  forEach<Item extends BatchItem>(items: readonly Item[], work: (item: Item) => Promise<unknown>): Promise<void>
}

export type AssetBatch = ReturnType<typeof useAssetBatch>

/** The batch dialog's state, and the run as one task that can be stopped. */
export function useAssetBatch(kit: AssetKit) {
  const { store, message, kind, panel } = kit
  const visible = ref(false)
  const mode = ref('missing')
  const concurrency = ref(2)
  /** What the last renewal has not drawn, for the mode "undrawn". */
  const undrawn = shallowRef<readonly string[]>([])
  const running = computed(() =>
    store.runningAiTasks.filter(
      ({ key, projectId }) => key.startsWith(batchTaskKeyPrefix(kind)) && projectId === store.selectedProjectId,
    ),
  )

  /** A second run would order what the first has not finished yet, and pay for it twice. */
  function requireIdle(): boolean {
    const [task] = running.value
    if (task) message.warning(`“${task.label}”正在进行，请等它完成或先停止`)
    return !task
  }

  function open(): void {
    if (!requireIdle()) return
    if (kit.records().length === 0) return void message.warning(`当前没有可生成的${kit.label}`)
    // The costly choice is never there by default.
    mode.value = 'missing'
    undrawn.value = findUndrawn(kit)
    visible.value = true
  }

  function waitingForTeam({ entityIds, subject = kit.label }: BatchPlan, projectId: string): string | undefined {
    const { length } = publicationsOf(kit, projectId).filter(({ entityId }) => entityIds.includes(entityId))
    return length > 0 ? `${subject}图片已生成，${length} 个等待团队同步` : undefined
  }

  function end(task: Pick<AiTaskRun, 'key' | 'projectId'>, plan: BatchPlan, failures?: readonly Failure[]): void {
    const { key, projectId } = task
    const closing = messagesOf(store, projectId, message)
    if (!failures) {
      closing.info(plan.stopped ?? '批量生成已停止，已完成的图片已保留')
    } else if (failures.length > 0) {
      const { entry, warning } = plan.failed(failures.length)
      console.warn(`[${panel}] batch media generation failed:`, failures)
      store.finalizeManualTask(key, entry ? 'error' : 'done', entry)
      warnOfBatch(closing, { label: plan.label, projectId }, () => withFailures(warning, failures))
    } else {
      const waiting = plan.waiting ?? (() => waitingForTeam(plan, projectId))
      // The team may have them before the author has read it.
      if (waiting()) closing.warning(() => waiting() ?? plan.success)
      else closing.success(plan.success)
    }
  }

  /** Closes the dialog, runs `work` and ends with one message. */
  async function run(plan: BatchPlan, work: (run: BatchRun) => Promise<unknown>): Promise<void> {
    visible.value = false
    if (!requireIdle()) return
    if (plan.entityIds.length === 0) return void message.info(plan.nothing)
    const { label, description } = plan
    const [key, projectId, limit] = [createBatchTaskKey(kind), store.selectedProjectId, concurrency.value]
    endBatchWarning({ label, projectId })
    const token = createAiTaskCancellation(platformApi.cancelAiTask)
    const failures: Failure[] = []
    const note = (name: string, error: unknown) => failures.push({ name, error: errorMessage(error, '批量生成失败') })
    const noteItem = (error: unknown, { id, name }: BatchItem) => void (token.canceled || note(name || id, error))

    async function perform({ order, step, each }: Series): Promise<void> {
      const batchRun: BatchRun = {
        projectId,
        token,
        step: (item, itemWork) => step(item, () => order(itemWork), noteItem),
        forEach: (items, itemWork) => each(items, limit, (item) => order(() => itemWork(item)), noteItem),
      }
      await work(batchRun).catch((error) => note(label, error))
      if (token.canceled) store.updateAiTaskDescription(key, '任务已停止，已完成的图片已保留')
    }

    const task = { key, kind: 'cover', label, description, panel, projectId, total: plan.entityIds.length }
    const earlier = earlierImagesOf(kit, projectId, plan.entityIds)
    // From its start on, since the author may close the studio over it.
    if (plan.isRenewal) noteUnrenewed(projectId, earlier)
    await runSeries({ ...task, onCancel: token.cancel }, perform)
    if (plan.isRenewal && !token.canceled && failures.length === 0) noteRenewed(...earlier.map(([id]) => id))
    end(task, plan, token.canceled ? undefined : failures)
    if (!plan.makesNoCovers) offerNewCovers(kit, projectId, earlier)
  }

  watch(
    () => store.selectedProjectId,
    (projectId) => resumeCoverOffer(kit, projectId),
    { immediate: true },
  )

  return proxyRefs({ kit, visible, mode, concurrency, undrawn, running, open, run })
}

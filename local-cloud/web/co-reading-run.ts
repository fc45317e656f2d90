import { deferred } from '@shared/async/waits'
import { coReadingCandidates } from '@shared/co-reading/rows'
import type { CoReadingTask } from '@shared/co-reading/types'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { AssetExtractionView } from '@shared/extraction/view'
import { errorMessage } from '@shared/values'
import { writePatiently } from '../patient-write'
import type { Account } from '../state'
import type { WebBackend } from './backend'
import type { createCoReadingTasks, StoredCoReading } from './co-reading-tasks'
import { createHostPage } from './host-page'
import type { TaskPlace } from './service-tasks'

const INTERRUPTED = '共读已中断，可以重试。'

/** For the host the backend is one more page. */
const PAGE_ID = 'co-reading'

export function createCoReadingRuns({ hosts }: WebBackend, tasks: ReturnType<typeof createCoReadingTasks>) {
  const ask = createHostPage(hosts, PAGE_ID)

  async function stop(account: Account, projectId: string, kinds: readonly AssetExtractionType[]): Promise<void> {
    for (const assetType of kinds) {
      const key = { projectId, assetType }
      const { result: view } = await ask(account, 'assetExtraction', { command: { operation: 'get', ...key } })
      if (view?.status === 'running') await ask(account, 'assetExtraction', { command: { operation: 'pause', ...key } })
    }
  }

  /** Nothing once the task was canceled, or has gone with its work. */
  function change(
    { account, projectId, taskId }: TaskPlace,
    update: (stored: StoredCoReading) => Partial<Omit<StoredCoReading, 'task'>> & { task?: Partial<CoReadingTask> },
  ): StoredCoReading | undefined {
    const stored = tasks.find(account, projectId, taskId)
    if (stored?.task.status !== 'running') return undefined
    const { task, ...changes } = update(stored)
    return tasks.save(account, projectId, { ...stored, ...changes, task: { ...stored.task, ...task } })
  }

  function noteProgress(reading: TaskPlace, kind: AssetExtractionType, view: AssetExtractionView) {
    return change(reading, ({ runs: earlier }) => {
      const { id, success, total } = view
      const runs = { ...earlier, [kind]: { id, success, total } }
      const all = Object.values(runs)
      const sum = (count: 'success' | 'total') => all.reduce((all, run) => all + run[count], 0)
      return { runs, task: { completed: sum('success'), total: sum('total') } }
    })
  }

  /** Resolves with the run's last state. */
  async function readKind(
    reading: TaskPlace,
    kind: AssetExtractionType,
    { task, chapters, target, runs }: StoredCoReading,
  ) {
    const { account, projectId } = reading
    const ended = deferred<AssetExtractionView>()
    const unfollow = hosts.follow(account, {
      onEvent({ member, json }) {
        if (member !== 'onAssetExtractionProgress') return
        const view: AssetExtractionView = JSON.parse(json)
        if (view.projectId !== projectId || view.assetType !== kind) return
        if (view.status !== 'running') ended.resolve(view)
        if (view.revision >= 0) noteProgress(reading, kind, view)
      },
      onEnd: () => ended.reject(new Error('后台进程已中断，可以重试。')),
    })
    // It may end before anybody waits for it.
    ended.promise.catch(() => {})
    try {
      const { mode, model } = task
      const chapterIds = chapters.map(({ id }) => id)
      const request = { projectId, assetType: kind, mode, model, chapterIds, target, runId: runs[kind]?.id }
      const { result: view } = await ask(account, 'runCoReading', request)
      if (!view) return undefined
      const noted = await writePatiently(() => noteProgress(reading, kind, view))
      // Stopped before there was a run that could be.
      if (!noted || noted.isStopping) await stop(account, projectId, [kind])
      return view.status === 'running' ? await ended.promise : view
    } finally {
      unfollow()
    }
  }

  async function run(reading: TaskPlace): Promise<void> {
    const { account, projectId, taskId } = reading
    let problem = ''
    for (const kind of tasks.find(account, projectId, taskId)?.task.kinds ?? []) {
      const stored = tasks.find(account, projectId, taskId)
      if (stored?.task.status !== 'running') return
      if (stored.isStopping) break
      if (stored.done.includes(kind)) continue
      const view = await readKind(reading, kind, stored)
      const isDone = !view || view.status === 'completed'
      if (!isDone) problem ||= view.error || INTERRUPTED
      // Each kind has lists of its own.
      const found = Object.entries(view?.payload ?? {}).filter(([, list]) => list.length)
      const note = () =>
        change(reading, (held) => ({
          found: { ...held.found, ...Object.fromEntries(found) },
          read: { ...held.read, [kind]: held.task.mode === 'gap-fill' ? [] : view?.processedChapters },
          done: isDone ? [...held.done, kind] : held.done,
        }))
      await writePatiently(note)
    }
    await writePatiently(() => end(reading, problem))
  }

  /** What was found before a stop or a failure is paid for, and can be reviewed like the rest. */
  function end(reading: TaskPlace, problem: string): void {
    change(reading, ({ found, chapters, target, approved = [], isStopping }) => {
      const candidates = coReadingCandidates(found, chapters, target).filter(({ id }) => !approved.includes(id))
      if (isStopping) {
        const ending = candidates.length
          ? { status: 'review' as const, retryable: true }
          : { status: 'canceled' as const }
        return { isStopping: false, task: { ...ending, error: undefined, candidates } }
      }
      if (!problem) return { task: { status: 'review', error: undefined, retryable: undefined, candidates } }
      return { task: { status: candidates.length ? 'review' : 'failed', error: problem, retryable: true, candidates } }
    })
  }

  return {
    ask,
    /** The task says how it goes. */
    start(reading: TaskPlace): void {
      run(reading)
        .catch((error) => writePatiently(() => end(reading, errorMessage(error, INTERRUPTED))))
        // The books are closed: the next start finds the task interrupted.
        .catch((error) => console.warn(`[co-reading] 进度没有记下：${errorMessage(error)}`))
    },
    stop,
  }
}

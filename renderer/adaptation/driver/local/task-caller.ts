import { whileAwaited } from '@renderer/ai/awaited'
import { AiCanceledError, AiFailedError } from '@renderer/ai/client'
import type { Series } from '@renderer/ai/series'
import { platformApi } from '@renderer/platform/api'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { delay } from '@shared/async/waits'
import { type UnknownRecord, uniqueId } from '@shared/values'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { AdaptationSession } from '../session'

const DISK_PAUSE_MS = 5000

export type AdaptationTask = Extract<AiTaskKind, `adaptation-${string}`>

/** One step in the page: its requests end with it. */
export interface LocalStep extends Pick<Series, 'signal' | 'each'> {
  session: AdaptationSession
  /** A failure that still brought something is answered as a partial result. */
  call(task: AdaptationTask, context: UnknownRecord): Promise<UnknownRecord>
}

export function createLocalStep(session: AdaptationSession, { signal, order, each }: Series): LocalStep {
  const { store, referenceWork } = session
  const { id: projectId = '', title = '', genre = '', projectKind = 'novel' } = store.currentProject ?? {}

  const call: LocalStep['call'] = (task, fields) => order(() => ask(task, fields), Number.POSITIVE_INFINITY)

  async function ask(task: AdaptationTask, fields: UnknownRecord): Promise<UnknownRecord> {
    const clientTaskId = uniqueId(task)
    const cancel = () => platformApi.cancelAiTask(clientTaskId).catch(() => undefined)
    signal.addEventListener('abort', cancel)
    const project = { projectId, projectTitle: title, projectGenre: genre, projectKind }
    const context = { ...project, sourceTitle: referenceWork.value?.title ?? '', ...fields }
    try {
      const request = { task, settings: { ...store.appSettings }, clientTaskId, context }
      const answer = await whileAwaited(request, platformApi.generateAi(request))
      if (signal.aborted) throw new AiCanceledError()
      // The page may have been left, and the run been edited on the next one.
      if (session.run.value) await session.keepUp({ id: session.run.value.id })
      if (!answer.success && !answer.result) {
        throw new AiFailedError(answer.error || `${task} 执行失败`, { text: '', meta: answer.meta })
      }
      // The draft that the result was read from would fill checkpoints and the next requests a second time.
      const { __rawDraft, ...result } = { ...answer.result } as UnknownRecord
      return answer.success ? result : { ...result, __partial: true }
    } finally {
      signal.removeEventListener('abort', cancel)
    }
  }

  /** What was paid for waits for a disk that is full. Meanwhile the step shows why it does not go on. */
  const checkpoint = (...saved: Parameters<AdaptationSession['checkpoint']>) =>
    whenDiskAllows(
      () => session.checkpoint(...saved),
      (reason) => {
        session.progress.value = reason
        return delay(DISK_PAUSE_MS, signal)
      },
    )
  return { session: { ...session, checkpoint }, signal, each, call }
}

import type { LongTextFetchBridge } from '@main/ai/model/relay/fetch-bridge'
import { type SqliteErrorKind, sqliteErrorKind } from '@main/support/sqlite'
import { createWorkerClient, startWorker, WorkerExitError } from '@main/support/workers'
import { withTimeLimit } from '@shared/async/waits'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { LONG_TEXT_DATABASE_NAME, SOURCE_CHANGED } from '@shared/long-text-decomposition/vocabulary'
import { errorCode, errorMessage } from '@shared/values'
import type { Continuation, UtilityOperations, UtilitySetup } from '../protocol'
import { createLongTextRuntime } from '../runtime/runtime'
import type { LongTextStorageWorkerApi, LongTextStoreCall, LongTextStoreMethod } from '../store/api'
import { cutReference, indexReference, readReferenceSource } from './reference-source'
import { createLongTextSkillLoader } from './skill-loader'

const MAX_OPEN = 64
const CLOSE_TIME_LIMIT_MS = 10_000
const SQLITE_FAILURES: Partial<Record<SqliteErrorKind, string>> = {
  damaged: `长文任务数据库已损坏，作品不受影响；请退出后从备份恢复或移走 data/${LONG_TEXT_DATABASE_NAME}`,
  full: '磁盘空间不足，长文进度未能保存；已有成果保留，腾出空间后可继续',
}

/** The way to the job database, whose one connection lives in a worker thread. */
function createStorageClient(dbPath: string) {
  const worker = createWorkerClient<LongTextStorageWorkerApi>(() =>
    startWorker('long-text-decomposition/store/long-text-storage-worker', { workerData: { dbPath } }),
  )
  let open = 0
  let isUsed = false
  let isClosing = false

  async function request(method: LongTextStoreMethod, input: unknown): Promise<unknown> {
    if (!method) throw new Error('缺少持久化操作')
    if (isClosing) throw new Error('长文存储正在关闭')
    if (open >= MAX_OPEN) throw new Error('长文存储请求队列已满，请稍后重试')
    isUsed = true
    open++
    try {
      return await Reflect.apply(worker.call, worker, [method, input])
    } catch (error) {
      if (error instanceof WorkerExitError) throw new Error('长文存储 Worker 已退出；请恢复已保存任务')
      const message = SQLITE_FAILURES[sqliteErrorKind(error)] ?? errorMessage(error, '长文进度保存失败')
      throw Object.assign(new Error(message), { code: errorCode(error) })
    } finally {
      open--
    }
  }

  async function close(): Promise<void> {
    if (isClosing) return
    isClosing = true
    if (!isUsed) return
    const late = () => new Error('长文存储关闭超时；下次需恢复')
    await withTimeLimit(worker.call('__close'), CLOSE_TIME_LIMIT_MS, late).finally(worker.stop)
  }

  return { request, store: request as LongTextStoreCall, close }
}

export function createUtilityOperations(
  { dbPath, skillRoots }: UtilitySetup,
  bridge: LongTextFetchBridge,
  emit: (job: LongTextJobSummary) => void,
): UtilityOperations {
  const storage = createStorageClient(dbPath)
  const { store } = storage
  const loadSkills = skillRoots ? createLongTextSkillLoader(skillRoots) : async () => []
  const runtime = createLongTextRuntime({ store, emit, loadSkills, fetchFor: bridge.forJob })

  async function checkSource({ projectId, jobId, chapters: given, referenceFile, keepsSource }: Continuation) {
    const access = { projectId, jobId }
    if (referenceFile) {
      const text = await readReferenceSource(referenceFile)
      if (await store('isReadFrom', { ...access, text })) return access
    } else {
      if (!given?.length) throw new Error('缺少当前正文，无法安全恢复')
      if ((await store('validateSource', { ...access, chapters: given })).matches) return access
    }
    // The steps of an adaptation count on one text; a project's author may go on writing while it is read.
    if (keepsSource && !referenceFile) return access
    await runtime.block(access, SOURCE_CHANGED)
    throw new Error(SOURCE_CHANGED)
  }

  return {
    storage: ({ method, input }) => storage.request(method, input),
    async start({ input, referenceFile }) {
      if (!referenceFile) return runtime.create(input)
      const text = await readReferenceSource(referenceFile)
      const legacySource = input.configuration?.legacySource ?? indexReference(text)
      return runtime.create({
        ...input,
        source: { ...input.source, chapters: cutReference(text, legacySource) },
        configuration: { ...input.configuration, ...(input.goals.includes('adaptation') && { legacySource }) },
      })
    },
    resume: async (request) => runtime.resume(await checkSource(request), request.scope, request.retryUnknown),
    retry: async (request) =>
      runtime.retry(await checkSource(request), request.unitId, request.scope, request.retryUnknown, request.skips),
    pause: runtime.pause,
    cancel: runtime.cancel,
    recover: runtime.recover,
    pauseProject: ({ projectId }) => runtime.stopProject(projectId, 'pause'),
    async deleteProject({ projectId }) {
      await runtime.stopProject(projectId, 'cancel')
      await store('deleteProject', { projectId })
    },
    async close() {
      await runtime.close()
      bridge.close()
      await storage.close()
    },
  }
}

import type { LongTextFetchBridge } from '@main/ai/model/relay/fetch-bridge'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { SOURCE_CHANGED } from '@shared/long-text-decomposition/vocabulary'
import type { Continuation, UtilityOperations, UtilitySetup } from '../protocol'
import { accessOf } from '../runtime/context'
import { createLongTextRuntime } from '../runtime/runtime'
import { readReferenceChapters } from './reference-source'
import { createLongTextSkillLoader } from './skill-loader'
import { createStorageClient } from './storage-client'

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
    const job = await store('getSummary', { projectId, jobId })
    const access = accessOf(job)
    const chapters = referenceFile ? (await readReferenceChapters(referenceFile, job)).chapters : given
    if (!chapters?.length) throw new Error('缺少当前正文，无法安全恢复')
    if ((await store('validateSource', { ...access, chapters })).matches) return access
    // The steps of an adaptation count on one text; a project's author may go on writing while it is read.
    if (keepsSource && !referenceFile) return access
    await runtime.block(access, SOURCE_CHANGED)
    throw new Error(SOURCE_CHANGED)
  }

  return {
    storage: ({ method, input }) => storage.request(method, input),
    async start({ input, referenceFile }) {
      if (!referenceFile) return runtime.create(input)
      // The title may name the only chapter, so a resume must find the same one stored.
      const title = input.title?.trim() || '参考原文'
      const { chapters, legacySource } = await readReferenceChapters(referenceFile, { ...input, title })
      const configuration = { ...input.configuration, ...(legacySource && { legacySource }) }
      return runtime.create({ ...input, title, source: { ...input.source, chapters }, configuration })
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

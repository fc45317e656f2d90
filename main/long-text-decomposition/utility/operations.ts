import type { LongTextFetchBridge } from '@main/ai/model/relay/fetch-bridge'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { SOURCE_CHANGED } from '@shared/long-text-decomposition/vocabulary'
import type { Continuation, UtilityOperations, UtilitySetup } from '../protocol'
import { createLongTextRuntime } from '../runtime/runtime'
import { cutReference, indexReference, readReferenceSource } from './reference-source'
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

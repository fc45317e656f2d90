import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { describeJobRun } from '@main/ai/runner/job-run'
import type { LifecycleSteps } from '@main/app/lifecycle'
import type { HostChannels } from '@main/channels/types'
import { readProjectTitle } from '@main/workspace/project-title'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AiRunEvent } from '@shared/ai/types'
import type { LongTextJobSummary, LongTextScope } from '@shared/long-text-decomposition/records'
import { LONG_TEXT_DATABASE_NAME } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, asText } from '@shared/values'
import { createAccountScope } from './host/account-scope'
import type { LongTextService, LongTextSources } from './host/service'
import { protectPendingLongTextPublications, withPendingLongTextPublications } from './publication/protect'
import { isUnderWay } from './runtime/context'

interface Sources extends LongTextSources {
  channels: HostChannels
  workspace: LongTextSources['workspace'] &
    Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'getLatestWorkspaceSnapshot' | 'steps'>
  emitAiRunEvent(event: AiRunEvent): void
  /** Refuses a project of another team, or an archived one. */
  assertProjectInScope(projectId: string, scope: LongTextScope): Promise<void>
}

/** Neither the service nor its process is started before there is a job to ask about. */
export function startLongText(sources: Sources) {
  const { channels, workspace } = sources
  const dbPath = join(workspace.dataDirectory, LONG_TEXT_DATABASE_NAME)
  /** For each project, the windows that have asked about it. */
  const subscribers = new Map<string, Set<string>>()
  let started: Promise<LongTextService> | undefined

  const account = createAccountScope(sources.cloud, {
    stop: async () => (await started)?.stop(),
    kill: async () => (await started)?.kill(),
  })

  function emit(job: LongTextJobSummary): void {
    for (const windowId of subscribers.get(job.projectId) ?? []) {
      channels.send(windowId, 'onLongTextDecompositionProgress', job)
    }
    if (isUnderWay(job) || job.usage.outputTokens === undefined) return
    const { projectId, title, usage, error, createdAt, updatedAt } = job
    const meta = describeJobRun({
      ...{ id: `long-text:${job.id}`, task: 'long-text-decomposition', projectId, title, usage, error },
      ...{ model: job.models.reading.model, startedAt: createdAt, finishedAt: updatedAt },
    })
    sources.emitAiRunEvent({ projectId, meta })
  }

  function service(): Promise<LongTextService> {
    started ??= import('./host/service').then((module) =>
      module.createLongTextService({ ...sources, dbPath, account, emit }),
    )
    return started
  }

  async function readProjectId(command: unknown): Promise<string> {
    const fields = asRecord(command)
    const projectId = asText((fields.operation === 'start' ? asRecord(fields.input) : fields).projectId)
    if (!/^[\w-]{1,180}$/.test(projectId)) throw new Error('缺少有效项目')
    const isKnown =
      readProjectTitle(await workspace.ensureWorkspaceDb(), projectId) !== undefined ||
      workspace.getLatestWorkspaceSnapshot()?.projects.some(({ id }) => id === projectId)
    if (!isKnown) throw new Error('项目不存在或尚未加载')
    return projectId
  }

  channels.handle('longTextDecomposition', (command, { windowId }) =>
    account.inCurrentScope(async () => {
      const projectId = await readProjectId(command)
      const scope = await account.read()
      await sources.assertProjectInScope(projectId, scope)
      subscribers.set(projectId, new Set(subscribers.get(projectId)).add(windowId))
      const hasNoJobs = command.operation === 'list' && !existsSync(dbPath)
      const result = hasNoJobs ? { items: [], hasMore: false } : await (await service()).handle(command, scope)
      return { success: true as const, result }
    }),
  )

  workspace.steps.add('long-text', {
    filterLoaded: withPendingLongTextPublications,
    beforeSave: protectPendingLongTextPublications,
    closeForDeletion: async ({ projectId }) => (await started)?.pauseProject(projectId),
    afterDeletion: async ({ projectId }) => existsSync(dbPath) && (await service()).deleteProject(projectId),
  })

  const forceClose = async () => (await started)?.kill('应用退出已中断后台；下次打开将核对未完成请求')
  return {
    lifecycle: { finish: account.close, abort: forceClose, stop: forceClose } satisfies LifecycleSteps,
    withScopeTransition: <T>(change: () => Promise<T>) =>
      account.withScopeTransition(() => {
        subscribers.clear()
        return change()
      }),
  }
}

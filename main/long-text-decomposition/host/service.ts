// The host's side of long-text jobs: who may ask what, and which model requests may go to the cloud.
import { dirname, join } from 'node:path'
import type { RelayRequest } from '@main/ai/model/relay/messages'
import type { CloudClient } from '@main/cloud/client'
import { createWritingGateway } from '@main/cloud/writing/gateway'
import type { AiLog } from '@main/ports/model'
import type { CloudSkillRoot } from '@main/skills/cloud/service'
import { resourcePath } from '@main/support/installation'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import type { WorkspaceStore } from '@main/workspace/store'
import type { AnyLongTextAnswer, LongTextCommand } from '@shared/long-text-decomposition/commands'
import { requestOutputLimit } from '@shared/long-text-decomposition/output-budget'
import type { LongTextJobSummary, LongTextScope } from '@shared/long-text-decomposition/records'
import { asList, asRecord, asText } from '@shared/values'
import type { ReferenceFile } from '../protocol'
import { publishReference } from '../publication/client'
import { accessOf, isUnderWay } from '../runtime/context'
import type { LongTextStoreCall } from '../store/api'
import type { AccountScope } from './account-scope'
import { assertCurrentMethod, defineJob, selectLongTextCatalogModel, snapshotLongTextModel } from './job-definition'
import { createUtilityClient } from './utility-client'

export interface LongTextSources {
  userDataDir: string
  workspace: Pick<WorkspaceStore, 'dataDirectory' | 'flushWorkspace' | 'referenceTexts'>
  cloud: Pick<CloudClient, 'duskmereCloudFetch' | 'fetchDuskmereUserModels' | 'getDuskmerePublicSession'>
  log: Pick<AiLog, 'logAiStreamLifecycle'>
  getActiveCloudSkillRoots(): Promise<CloudSkillRoot[]>
}

interface ServiceOptions extends LongTextSources {
  dbPath: string
  account: AccountScope
  emit(job: LongTextJobSummary): void
}

type Summary = LongTextJobSummary

export type LongTextService = ReturnType<typeof createLongTextService>

export function createLongTextService(options: ServiceOptions) {
  const { workspace, cloud, account, dbPath } = options
  const utility = createUtilityClient({
    gateway: createWritingGateway(cloud.duskmereCloudFetch, options.log.logAiStreamLifecycle),
    authorize: authorizeModelRequest,
    isAccepting: account.isOpen,
    emit: options.emit,
    readSetup: async () => ({
      dbPath,
      skillRoots: {
        builtinRoot: resourcePath('skills'),
        projectRoot: join(options.userDataDir, 'project-skills'),
        cloudRoots: await options.getActiveCloudSkillRoots(),
      },
    }),
  })
  const store: LongTextStoreCall = (method, input) => utility.call('storage', { method, input }) as Promise<never>

  async function authorizeModelRequest({ projectId, jobId, model }: RelayRequest) {
    const scope = await account.read()
    const job = utility.isRunning() ? await store('authorize', { projectId, jobId, scope }) : undefined
    if (job?.status !== 'running' || !Object.values(job.models).some((frozen) => frozen.model === model)) {
      throw new Error('作业状态或模型授权已变化')
    }
    const { sessionGeneration: _generation, ...expectedScope } = scope
    return { projectId, expectedScope }
  }

  async function referenceFileOf(id: unknown): Promise<ReferenceFile | undefined> {
    if (!id) return undefined
    if (typeof id !== 'string' || !/^[\w-]{1,180}$/.test(id)) throw new Error('参考作品来源无效')
    const path = await workspace.referenceTexts.localFile(id)
    return { id, root: dirname(path), path }
  }

  async function start({ input, settings = {}, requestedModelLabel }: LongTextCommand<'start'>, scope: LongTextScope) {
    if (settings.provider && settings.provider !== 'duskmere-cloud') {
      throw new Error('新长文引擎当前使用云模型目录；此供应商请使用保留的旧流程')
    }
    const { llm } = await cloud.fetchDuskmereUserModels()
    const entry = selectLongTextCatalogModel(llm, settings, requestedModelLabel || input.requestedModelLabel)
    return utility.call('start', {
      input: defineJob(input, snapshotLongTextModel(entry, settings), scope),
      referenceFile: await referenceFileOf(input.referenceWorkId),
    })
  }

  const recovered = async (job: Summary) => (isUnderWay(job) ? utility.call('recover', accessOf(job)) : job)

  async function list(command: LongTextCommand<'list'>, scope: LongTextScope) {
    const page = await store('listJobs', command)
    const items: Summary[] = []
    for (const job of page.items) {
      const own = await store('authorize', { ...accessOf(job), scope, readOnly: true }).catch(() => undefined)
      if (own) items.push(await recovered(own))
    }
    return { ...page, items }
  }

  /** Another model may answer on the job's line by now, and refuse what the former one took. */
  async function followModel(job: Summary): Promise<void> {
    const { llm } = await cloud.fetchDuskmereUserModels().catch(() => ({ llm: [] }))
    const { contextWindow, maxTokens } = llm.find(({ value }) => value === job.models.reading.model)?.writing ?? {}
    const maxOutputTokens = requestOutputLimit(maxTokens)
    if (contextWindow) await store('lowerModelLimits', { ...accessOf(job), contextWindow, maxOutputTokens })
  }

  async function goOn(command: LongTextCommand<'resume' | 'retry'>, job: Summary, scope: LongTextScope) {
    assertCurrentMethod(job.models)
    const { chapters } = command
    const consents = { retryUnknown: command.retryUnknown === true, keepsSource: command.keepsSource === true }
    const referenceFile = await referenceFileOf(job.configuration.referenceWorkId)
    if (!referenceFile && !chapters) throw new Error('恢复前需要当前章节，以确认原文没有变化')
    if (!isUnderWay(job)) await followModel(job)
    const request = { ...accessOf(job), scope, ...consents, chapters, referenceFile }
    return command.operation === 'retry'
      ? utility.call('retry', { ...request, unitId: asText(command.unitId), skips: command.skips === true })
      : utility.call('resume', request)
  }

  async function publish({ resultId, referenceWorkId }: LongTextCommand<'publish-reference'>, job: Summary) {
    const access = accessOf(job)
    const { data, publicationId } = await store('getResult', { ...access, resultId })
    const documents = asList(asRecord(data).documents)
    const isOfThisWork = asRecord(data).topic === 'reference' && job.configuration.referenceWorkId === referenceWorkId
    if (!isOfThisWork || documents.length === 0) throw new Error('该结果不是此参考作品的可采纳拆书文档')

    // The project or the work may so far be known to a page only.
    await workspace.flushWorkspace()
    const request = { ...access, resultId, publicationId, sourceHash: job.source.hash, referenceWorkId, documents }
    const receipt = await publishReference(getWorkspaceDbPath(workspace.dataDirectory), request)
    const target = { target: `reference:${referenceWorkId}`, targetRevision: receipt.committedAt }
    await store('recordPublication', { ...access, resultId, publicationId, ...target })
    return receipt
  }

  async function handle(command: LongTextCommand, scope: LongTextScope): Promise<AnyLongTextAnswer> {
    if (command.operation === 'start') return start(command, scope)
    if (command.operation === 'locate-assets') return store('locateAssets', command)
    if (command.operation === 'list') return list(command, scope)

    const access = { projectId: command.projectId, jobId: command.jobId }
    const job = await store('authorize', { ...access, scope, readOnly: true })
    switch (command.operation) {
      case 'resume':
      case 'retry':
        return goOn(command, job, scope)
      case 'publish-reference':
        return publish(command, job)
      case 'acknowledge-assets': {
        const { assetType, resultId } = command
        if (!assetType || !resultId) throw new Error('缺少已审核资产类型或成果')
        return store('acknowledgeReview', { ...access, scope, assetType, resultId })
      }
      case 'pause':
      case 'cancel':
        return utility.call(command.operation, access)
      case 'get':
        return recovered(job)
      case 'source':
        return { ...(await store('getSourceIndex', access)), legacySource: job.configuration.legacySource }
      case 'units':
        return store('listUnits', command)
      case 'results':
        return command.resultId
          ? store('getResult', { ...access, resultId: command.resultId })
          : store('listResults', command)
      case 'attempts':
        return store('listAttempts', command)
      case 'diagnostic':
        return store('getAttemptDiagnostic', command)
      case 'events':
        return store('listEvents', command)
      default:
        throw new Error('无效的长文操作')
    }
  }

  return {
    handle,
    pauseProject: async (projectId: string) => utility.isRunning() && utility.call('pauseProject', { projectId }),
    deleteProject: (projectId: string) => utility.call('deleteProject', { projectId }),
    stop: utility.stop,
    kill: utility.kill,
  }
}

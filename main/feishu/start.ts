import type { Desktop } from '@desktop/types'
import type { LifecycleSteps } from '@main/app/lifecycle'
import type { ImageLists } from '@main/assets/image-lists'
import { resolveWorkspaceImageValueToDataUrl } from '@main/assets/image-values'
import type { HostChannels } from '@main/channels/types'
import type { CloudClient } from '@main/cloud/client'
import { withBillingProject } from '@main/cloud/headers'
import { requiredText } from '@main/support/required-text'
import type { WorkspaceStore } from '@main/workspace/store'
import { ASSET_TASK_RUNNING } from '@shared/assets/kinds'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, isRecord, trimmedText } from '@shared/values'
import { createFeishuBridge } from './bridge'

interface FeishuDeps {
  channels: HostChannels
  shell: Pick<Desktop['shell'], 'openExternal'>
  cloud: Pick<CloudClient, 'duskmereCloudFetch' | 'ensureDuskmereSession'>
  workspace: WorkspaceStore
  lists: ImageLists
  /** Told when an import has changed a project. */
  scheduleCloudSync(projectId: string): void
  timing?: { pollIntervalMs?: number; retryPausesMs?: number[] }
}

const projectIdOf = (request: unknown, complaint = '请先打开一个项目。') =>
  requiredText(isRecord(request) ? request.projectId : request, complaint)

/** Only whoever has begun a job brings its pictures. */
const CUT_OFF = {
  status: 'failed',
  stage: 'failed',
  errorMessage: '上次同步没有传完素材就中断了。如果没有在其他设备上同步，请重新同步。',
}

/** `running` holds the projects that are at it: a second run would write the same rows once more. */
async function runAlone<T>(running: Set<string>, projectId: string, refusal: string, work: () => Promise<T>) {
  if (running.has(projectId)) throw new Error(refusal)
  running.add(projectId)
  return work().finally(() => running.delete(projectId))
}

/** A project's assets out to a Feishu Base and back. Of Feishu only what the last import saw is stored here. */
export function startFeishu(deps: FeishuDeps): LifecycleSteps {
  const { channels, cloud, workspace, timing } = deps
  const activeFeishuAssetImportProjectIds = new Set<string>()
  const publishingProjectIds = new Set<string>()
  let quit = new AbortController()
  const bridge = () => createFeishuBridge(cloud.duskmereCloudFetch, quit.signal)
  const done = <T>(result: T) => ({ success: true as const, result })

  async function assertSecureCloudPublishing(): Promise<void> {
    secureServiceUrl((await cloud.ensureDuskmereSession()).cloudBaseUrl, '云服务')
  }

  channels.handle('getFeishuAuthSession', async () => done(await bridge().getDesktopFeishuAuthSession()))
  channels.handle('startFeishuAuth', async (value) => {
    const request = asRecord(value)
    const started = await bridge().startDesktopFeishuAuth({
      projectId: trimmedText(request.projectId) || undefined,
      sourceUrl: trimmedText(request.sourceUrl) || undefined,
      forceReauthorize: request.forceReauthorize === true,
    })
    await deps.shell.openExternal(started.authorizeUrl)
    return done(started)
  })
  channels.handle('getFeishuAuthResult', async (request) =>
    done(
      await bridge().getDesktopFeishuAuthResult(requiredText(asRecord(request).authRequestId, '缺少飞书授权请求 ID')),
    ),
  )
  channels.handle('logoutFeishuAuth', async () => {
    await bridge().logoutDesktopFeishuAuth()
    return { success: true }
  })

  channels.handle('getFeishuPublishingStatus', async (request) => {
    const projectId = projectIdOf(request)
    const wasPublishing = publishingProjectIds.has(projectId)
    const status = await bridge().getFeishuPublishingStatus(projectId)
    const { latestJob } = status
    const isUploading = wasPublishing || publishingProjectIds.has(projectId)
    if (latestJob?.status !== 'awaiting_assets' || isUploading) return done(status)
    return done({ ...status, latestJob: { ...latestJob, ...CUT_OFF } })
  })
  channels.handle('bindFeishuPublishingBase', async (request) => {
    const projectId = projectIdOf(request)
    const baseUrl = requiredText(asRecord(request).baseUrl, '请粘贴飞书多维表格链接。')
    const stored = await workspace.readProject(projectId)
    if (!stored) throw new Error('未找到当前项目。')
    await assertSecureCloudPublishing()
    return done(await bridge().saveFeishuPublishingBinding(projectId, stored.project.title, baseUrl))
  })
  channels.handle('unbindFeishuPublishingBase', async (request) => {
    await bridge().deleteFeishuPublishingBinding(projectIdOf(request))
    return { success: true }
  })

  async function publish(projectId: string, windowId: string) {
    const run = { ...timing, bridge: bridge(), signal: quit.signal }
    const stored = await workspace.readProject(projectId)
    if (!stored) throw new Error('未找到当前项目数据。')
    const { enabled, message, binding } = await run.bridge.getFeishuPublishingStatus(projectId)
    if (!enabled) throw new Error(message || '平台暂未开启飞书发布功能。')
    if (!binding) throw new Error('请先连接飞书制作协作表。')
    await assertSecureCloudPublishing()
    const [{ describeFailures, prepareFeishuPublishingSnapshot }, { publishGraphAssetsToFeishu }] = await Promise.all([
      import('./snapshot'),
      import('./publish'),
    ])
    const resolveImage = (image: string) => resolveWorkspaceImageValueToDataUrl(workspace.assets, image)
    const prepared = await prepareFeishuPublishingSnapshot(stored, resolveImage, run.signal)
    const result = await publishGraphAssetsToFeishu(binding, prepared, {
      ...run,
      onJob: (job) => channels.send(windowId, 'onFeishuPublishingProgress', { ...job, projectId }),
    })
    return { result, error: result.errorMessage || describeFailures(prepared.snapshot.preflightFailures) || undefined }
  }

  channels.handle('publishFeishuGraphAssets', async (request, { windowId }) => {
    const projectId = projectIdOf(request, '请先打开一个项目再同步飞书。')
    const refusal = '当前项目正在同步到飞书，请等待本次同步完成'
    const answer = await runAlone(publishingProjectIds, projectId, refusal, () =>
      withBillingProject(projectId, () => publish(projectId, windowId)),
    )
    return answer.result.status === 'failed' ? { success: false, ...answer } : { success: true, ...answer }
  })

  async function importAssets(projectId: string, sourceUrl: string, windowId: string) {
    const run = { ...timing, projectId, sourceUrl, workspace, lists: deps.lists, bridge: bridge(), signal: quit.signal }
    const stored = await workspace.readProject(projectId)
    if (!stored) throw new Error('当前项目工作区不存在')
    const [{ createImportProgress }, { importFeishuAssetsToWorkspace }] = await Promise.all([
      import('./import/progress'),
      import('./import/run'),
    ])
    const progress = createImportProgress(projectId, (report) =>
      channels.send(windowId, 'onFeishuAssetImportProgress', report),
    )
    try {
      const result = await importFeishuAssetsToWorkspace({ ...run, copy: stored.workspace, progress })
      deps.scheduleCloudSync(projectId)
      return result
    } catch (error) {
      progress.report({ phase: 'failed', status: 'failed', message: getErrorMessage(error, '同步飞书资产失败') })
      throw error
    }
  }

  channels.handle('importFeishuAssets', async (request, { windowId }) => {
    const projectId = projectIdOf(request, '请先打开一个项目再同步飞书资产')
    const sourceUrl = requiredText(asRecord(request).sourceUrl, '请先粘贴飞书 Base 链接')
    const refusal = '当前项目的飞书资产正在同步，请等待本次同步完成'
    const imported = await runAlone(activeFeishuAssetImportProjectIds, projectId, refusal, () =>
      withBillingProject(projectId, () => importAssets(projectId, sourceUrl, windowId)),
    )
    return { success: true, ...imported }
  })

  workspace.steps.add('feishu', {
    refuseDeletion({ projectId }) {
      if (activeFeishuAssetImportProjectIds.has(projectId)) throw new Error(ASSET_TASK_RUNNING)
    },
  })

  return {
    finish() {
      quit.abort(new Error('应用正在退出，飞书同步已中止'))
      quit = new AbortController()
    },
  }
}

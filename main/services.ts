import { join } from 'node:path'
import { CANVAS_MEDIA_PATH } from '@shared/cloud/local-media'
import type { VqDesktopCapabilities } from '@shared/external-jobs/desktop-bridge'
import { startAdaptation } from './adaptation/start'
import { createKnowledge } from './ai/knowledge/service'
import { createAiLog } from './ai/model/ai-log'
import { createModelClient } from './ai/model/client'
import { createAiService } from './ai/service'
import { createDataWarnings } from './app/data-warnings'
import type { Host } from './app/host'
import { startKeptLists } from './app/kept-lists'
import { registerShellChannels } from './app/shell-channels'
import { startArchives } from './archives/start'
import { registerAnnotationChannels } from './assets/annotation/channels'
import { cloudVideoRoute } from './assets/cloud-video-route'
import { createAssetService } from './assets/service'
import { startChapterAssistant } from './assistant/chapter/start'
import { knowledgeToolGroup } from './assistant/tools/knowledge-tools'
import { settingProposalToolGroup } from './assistant/tools/proposal-tools'
import { createSkillToolGroup } from './assistant/tools/skill-tools'
import { createBackups } from './backups/service'
import { createManagedModelCatalog } from './canvas/catalog/managed'
import { projectMediaCatalogModels } from './canvas/catalog/projection'
import { createCanvasModelReader, workflowOriginsFromEnvironment } from './canvas/catalog/runtime-models'
import { resolveVqCanvasPaths } from './canvas/component/layout'
import { serveCanvasPreview } from './canvas/component/preview'
import { MEDIA_KIT_STORAGE_SUFFIX } from './canvas/gateway/video/media-kit'
import { createManagedSeedanceOutputPersister } from './canvas/gateway/video/persist-output'
import { localCloudMediaDependencies } from './canvas/media-fetch/local-cloud'
import { startCanvas } from './canvas/start'
import { startCharacterChecks } from './characters/channels'
import { registerAccountChannels } from './cloud/channels'
import { createCloudClient } from './cloud/client'
import { withBillingProject } from './cloud/headers'
import { runtimeLineSettingsFromEnvironment } from './cloud/images/runtime/lines'
import { createCloudImages } from './cloud/images/service'
import { createCloudTasks } from './cloud/tasks/service'
import { archiveDuskmereAiRunOutput } from './cloud/writing/run-output'
import { startCloudSync } from './cloud-sync/start'
import { startCodingAgent } from './coding-agent/start'
import { startDecomposition } from './decomposition/start'
import { registerDiagnosticsChannels } from './diagnostics/channels'
import { startExternalJobs } from './external-jobs/start'
import { startExtraction } from './extraction/start'
import { startFeishu } from './feishu/start'
import { registerHumanizeChannel } from './humanize/cloud'
import { startIpMonitor } from './ip-monitor/start'
import { startJimeng } from './jimeng/start'
import { startLongText } from './long-text-decomposition/start'
import { startMarket } from './market/start'
import { registerTrendsChannel } from './market/trends/channels'
import { createProjectFiles } from './projects/service'
import { registerDeconstructionCloudChannels } from './reference-library/cloud/channels'
import { startReferenceLibrary } from './reference-library/start'
import { startReviewStore } from './review/start'
import { startSkills } from './skills/start'
import { registerStorageIpc } from './storage/channels'
import { createDataWatch } from './storage/data-watch'
import { createStorageWork } from './storage/work'
import { registerStoryboardEmotionChannels } from './storyboard/emotion-channels'
import { registerEpisodeStoryboardChannel } from './storyboard/episode-channel'
import { findFfmpegTools } from './support/ffmpeg'
import { APP_VERSION, resourcePath } from './support/installation'
import { createOpenOrders } from './support/open-orders'
import { createSpareRoom } from './support/spare-room'
import { startTransfer } from './transfer/start'
import { resolveFeedUrl } from './updates/feed'
import { configureAutoUpdates } from './updates/service'
import { registerVideoAnalysisChannels } from './video-analysis/channels'
import { startVisualStyle } from './visual-style/channels'
import { startVoices } from './voices/channels'
import { appendAiRun } from './workspace/ai-runs'
import { readProjectTitle } from './workspace/project-title'
import { createWorkspaceStore } from './workspace/store'

interface WiredServices {
  /** For the window on the web origin. */
  getWebCapabilities(): VqDesktopCapabilities | undefined
}

/**
 * The one place where the host's subjects are made and joined, each after those that it uses.
 * Nothing here waits: what takes time goes into `lifecycle.add(name, { prepare, start, finish, abort, save, stop })`.
 * A part in the load, the save or a project's deletion goes into `workspace.steps.add(name, { … })`.
 * Bytes for pages go through `pageRoutes.add(prefix, route)`.
 */
export function wireServices(host: Host): WiredServices {
  registerShellChannels(host)
  host.lifecycle.add('kept-lists', startKeptLists(host))

  const backups = createBackups({ userDataDir: host.userDataDir, appVersion: APP_VERSION })
  const warn = createDataWarnings(host.channels)
  const dataWatch = createDataWatch({ userDataDir: host.userDataDir, warn, backups })
  const workspace = createWorkspaceStore({
    onDamage: dataWatch.noteDamage,
    onUnwritable: (text) => warn('unwritable', text),
    // The start-up backup comes after the upgrade, too late to undo one that went wrong.
    beforeUpgrade: () => backups.createWorkspaceDatabaseSafetyBackup('startup'),
    dataDirectory: host.dataDir,
    channels: host.channels,
    env: host.env,
    countFrom: Date.now(),
    isWindowOpen: (windowId) => host.desktop.windows().some(({ id }) => id === windowId),
    setDarkMode: (dark) => host.desktop.setTheme(dark ? 'dark' : 'light'),
  })
  host.lifecycle.add('workspace', {
    // While the browser makes the window. What is wrong with the file, the page hears when it asks for its works.
    prepare: () => void setImmediate(() => workspace.ensureWorkspaceDb().catch(() => {})),
    flush: workspace.writeHeldChanges,
    save: workspace.flushWorkspaceOnQuit,
    stop: workspace.close,
  })
  const orders = createOpenOrders(join(host.userDataDir, 'open-orders.json'))
  const lost = orders.takeLost().join('、')
  const lostOrders = new Set<string>()
  const tellLostOrder = (text: string) => warn('lost-orders', ...lostOrders.add(text))
  if (lost) tellLostOrder(`上次运行中断时，${lost}正在生成，没有收到；费用不退，需要时请重新生成。`)
  const { refuseDeletion, isAwaited, forgetProject: afterDeletion } = orders
  workspace.steps.add('orders', { refuseDeletion, isAwaited, afterDeletion })
  host.lifecycle.add('orders', { flush: orders.refuseClosing, finish: orders.expectQuit })
  host.lifecycle.add('transfer', startTransfer({ channels: host.channels, dialogs: host.desktop.dialogs, workspace }))
  host.lifecycle.add(
    'archives',
    startArchives({ channels: host.channels, dialogs: host.desktop.dialogs, workspace, backups }),
  )
  registerDiagnosticsChannels(host.channels, host.desktop.dialogs, workspace)

  host.lifecycle.add('backup', {
    start: () => dataWatch.checkAndBackUp(workspace),
    stop() {
      dataWatch.stop()
      return backups.stop()
    },
  })
  configureAutoUpdates({
    desktop: host.desktop,
    channels: host.channels,
    currentVersion: APP_VERSION,
    resolveFeedUrl: () => resolveFeedUrl(host.env, resourcePath('app-update.yml')),
    saveWorkspace: workspace.flushWorkspace,
    backups,
  })

  const { keep, lendTo: withSpareRoom } = createSpareRoom(host.dataDir)
  host.lifecycle.add('spare-room', { start: keep })
  const storage = createStorageWork(host.userDataDir, backups)
  host.lifecycle.add('storage', { prepare: storage.cleanStartupSessions, stop: storage.stop })

  const defaultBaseUrl = host.env.PLOTVANE_CLOUD_URL ?? ''
  const cloud = createCloudClient({
    directory: join(host.userDataDir, 'auth'),
    credentials: host.desktop.credentials,
    defaultBaseUrl,
    hasOwnCloud: host.env.PLOTVANE_CLOUD_IS_OWN === '1',
    appVersion: APP_VERSION,
    projectTitle: (projectId) => readProjectTitle(workspace.getWorkspaceDbIfInitialized(), projectId),
  })
  host.lifecycle.add('cloud', { stop: cloud.stop })
  const cloudSync = startCloudSync({ ...host, workspace, cloud, backups })
  const { assertProjectInScope, assertTeamTextWritable, scheduleCloudSync } = cloudSync
  host.lifecycle.add('cloud-sync', cloudSync.lifecycle)

  const cloudTasks = createCloudTasks(cloud)
  const runtimeLines = runtimeLineSettingsFromEnvironment(host.env)
  const { desktopConfigReadToken = '' } = runtimeLines
  const cloudImages = createCloudImages({
    cloud,
    tasks: cloudTasks,
    dataDirectory: host.dataDir,
    runtimeLines,
    projectMediaCatalogModels,
  })
  host.lifecycle.add('cloud-tasks', { stop: cloudTasks.stop })
  host.lifecycle.add('cloud-images', { stop: cloudImages.ledgerSettled })

  const projects = createProjectFiles({
    channels: host.channels,
    workspace,
    withSpareRoom,
    cleanDeletedProjectBackups: storage.cleanDeletedProjectBackups,
  })
  host.lifecycle.add('projects', { start: projects.removeLeftovers, finish: projects.settled })
  registerStorageIpc(host.channels, {
    work: storage,
    shell: host.desktop.shell,
    getSession: host.desktop.partition,
    withSpareRoom,
    cleanupDeletedProjects: projects.cleanupDeletedProjects,
  })

  const skills = startSkills(host, workspace.ensureWorkspaceDb, cloud)

  const chapterToolGroups = startChapterAssistant({ channels: host.channels, workspace, assertTeamTextWritable })
  const screenplayArtifacts = startReviewStore(host.channels, workspace.ensureWorkspaceDb)
  registerStoryboardEmotionChannels(host.channels, workspace.ensureWorkspaceDb)

  const aiLog = createAiLog(host.userDataDir)
  const longText = startLongText({
    ...host,
    ...skills.cloudSkills,
    workspace,
    cloud,
    log: aiLog,
    assertProjectInScope,
    emitAiRunEvent: (event) => ai.emitAiRunEvent(event),
  })
  host.lifecycle.add('long-text', longText.lifecycle)
  const getManagedModelCatalog = createManagedModelCatalog({
    cloud,
    fetchCanvasRuntimeModels: createCanvasModelReader({
      cloud,
      desktopConfigReadToken,
      workflowOrigins: workflowOriginsFromEnvironment(host.env),
    }),
  })
  const readImageModels = async () => (await getManagedModelCatalog()).image
  registerAccountChannels(host.channels, cloud, longText.withScopeTransition, readImageModels, [skills.accountFollower])

  const model = createModelClient({
    cloud,
    log: aiLog,
    defaultBaseUrl,
    tellReplacedLine: (line) => host.channels.broadcast('onWritingLineReplaced', line),
  })
  const knowledge = createKnowledge({ workspace, model, channels: host.channels })
  const codingAgent = startCodingAgent({ ...host, workspace, cloud, log: aiLog, model })
  host.lifecycle.add('coding-agent', codingAgent.lifecycle)
  const ai = createAiService({
    channels: host.channels,
    model,
    skills,
    knowledge,
    getTaskHandler: async (task) => (await import('./ai/tasks/registry')).getTaskHandler(task),
    toolGroups: [
      createSkillToolGroup(skills.registry),
      knowledgeToolGroup,
      settingProposalToolGroup,
      ...chapterToolGroups,
    ],
    withBillingProject,
    storeAiRun: (projectId, run) => appendAiRun(workspace.getWorkspaceDbIfInitialized(), projectId, run),
    archiveRunOutput: (output) => archiveDuskmereAiRunOutput(cloud.duskmereCloudFetch, output),
    runSplitWithImages: codingAgent.runSplitWithImages,
    ...screenplayArtifacts,
  })
  host.lifecycle.add('ai', {
    finish: ai.closeAiBackgroundForQuit,
    abort: ai.forceCloseAiBackgroundForQuit,
    stop: aiLog.settled,
  })
  registerHumanizeChannel(host.channels, cloud.duskmereCloudFetch, ai)

  const assets = createAssetService({
    ...host,
    ...ai,
    orders,
    tellLostOrder,
    workspace,
    cloud,
    cloudImages,
    team: cloudSync.teamImages,
  })
  host.lifecycle.add('assets', assets.lifecycle)
  host.pageRoutes.add(CANVAS_MEDIA_PATH, cloudVideoRoute(cloud))
  host.lifecycle.add(
    'feishu',
    startFeishu({ ...host, ...assets, shell: host.desktop.shell, cloud, workspace, scheduleCloudSync }),
  )
  host.lifecycle.add('extraction', startExtraction({ channels: host.channels, workspace, ai, knowledge }))
  registerEpisodeStoryboardChannel({ channels: host.channels, workspace, ai, knowledge })
  host.lifecycle.add('market', startMarket({ ...host, workspace, ai }))
  const canvasPaths = resolveVqCanvasPaths(host.userDataDir, host.env)
  const canvasMedia = localCloudMediaDependencies(cloud.cloudUrl)
  host.pageRoutes.addScheme('vq-canvas-preview', (request) => serveCanvasPreview(request, canvasPaths.frontend))
  registerAnnotationChannels({
    channels: host.channels,
    assets: workspace.assets,
    findMediaTools: () => findFfmpegTools(host.env, canvasPaths),
  })
  host.lifecycle.add('visual-style', startVisualStyle({ channels: host.channels, workspace, model }))
  registerTrendsChannel({ ...host, ownCloudUrl: cloud.hasOwnCloud ? defaultBaseUrl : undefined })
  host.lifecycle.add(
    'ip-monitor',
    startIpMonitor({ ...host, ownCloudUrl: cloud.hasOwnCloud ? defaultBaseUrl : undefined }),
  )
  registerVideoAnalysisChannels({ channels: host.channels, dialogs: host.desktop.dialogs, cloud })
  host.lifecycle.add('voices', startVoices({ ...host, dialogs: host.desktop.dialogs, orders, workspace, cloud }))
  host.lifecycle.add(
    'characters',
    startCharacterChecks({
      ...host,
      workspace,
      cloudFetch: cloud.duskmereCloudFetch,
      readSignedUrl: cloudSync.readSignedUrl,
    }),
  )
  host.lifecycle.add(
    'reference-library',
    startReferenceLibrary({
      channels: host.channels,
      dialogs: host.desktop.dialogs,
      workspace,
      model,
      indexReferenceNovel: knowledge.indexReferenceNovel,
    }),
  )
  const deconstructionCloud = registerDeconstructionCloudChannels(host.channels, {
    workspace,
    cloudFetch: cloud.duskmereCloudFetch,
    appVersion: APP_VERSION,
  })
  startAdaptation({ ...host, ensureWorkspaceDb: workspace.ensureWorkspaceDb, deconstructionCloud })
  host.lifecycle.add(
    'decomposition',
    startDecomposition({ ...ai, channels: host.channels, workspace, cloud, log: aiLog }),
  )
  const jimeng = startJimeng({
    ...host,
    credentials: host.desktop.credentials,
    workspace,
    ffprobePath: canvasPaths.ffprobe,
  })
  const externalJobs = startExternalJobs({ ...host, canvas: canvasPaths, getSidecarManager: jimeng.getSidecarManager })
  // A job that still ran when the sidecar has ended would count as failed, or start the sidecar again.
  host.lifecycle.add('plan-a', externalJobs.steps)
  host.lifecycle.add('jimeng-local', jimeng.steps)
  host.lifecycle.add(
    'tidewren-canvas',
    startCanvas({
      ...host,
      orders,
      workspace,
      paths: canvasPaths,
      account: { ...cloud, ...cloudTasks },
      loadAssets: async () => {
        const { createCanvasAssets } = await import('./canvas/assets/service')
        return createCanvasAssets({
          workspace,
          cloudFetch: cloud.duskmereCloudFetch,
          readSignedUrl: cloudSync.readSignedUrlWithRecovery,
        })
      },
      ...createManagedSeedanceOutputPersister({ downloadDependencies: canvasMedia }),
      getJimengLocalSidecarManager: jimeng.getSidecarManager,
      services: {
        cloudFetch: cloud.duskmereCloudFetch,
        getDuskmerePublicSession: cloud.getDuskmerePublicSession,
        cloudImages,
        cloudTasks,
        getManagedModelCatalog,
        desktopConfigReadToken,
        managedReferenceDownload: canvasMedia,
        uploadFetch: cloud.duskmereUploadToSignedUrl,
        mediaKitStorageSuffix: host.env.PLOTVANE_MEDIA_KIT_STORAGE || MEDIA_KIT_STORAGE_SUFFIX,
        cloudSkills: skills.cloudSkills,
        visionModels: model,
        runManagedCodexTask: codingAgent.runManagedCodexTask,
      },
    }),
  )
  return { getWebCapabilities: externalJobs.getCapabilities }
}

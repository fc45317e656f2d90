import { createServer } from 'node:http'
import { errorMessage, type UnknownRecord } from '@shared/values'
import { Accounts } from './accounts'
import { createSpeaker } from './audio/speaker'
import { withSpeechSwitches } from './audio/switches'
import { createCanvasService } from './canvas/service'
import { createBookShelf } from './deconstruction/shelf'
import { type Dispatch, handleRequest } from './dispatch'
import { createFaults } from './faults'
import { createHandover } from './handover'
import { createImageJobs } from './images/jobs'
import { createPainter } from './images/painter'
import { createImageTaskStore } from './images/task-store'
import { createIpFeedShelf } from './ip-feed/shelf'
import { createPorts, identityRoute, loopbackUrl, openKeptPorts } from './listen'
import { createRecorder } from './recorder'
import type { Route } from './route'
import { accountRoutes } from './routes/account'
import { agentRoutes } from './routes/agents'
import { audioRoutes } from './routes/audio'
import { deconstructionRoutes } from './routes/deconstruction'
import { feishuRoutes } from './routes/feishu'
import { humanizeRoutes } from './routes/humanize'
import { imageRoutes } from './routes/images'
import { ipFeedRoutes } from './routes/ip-feed'
import { defaultModelLists, lineLimits, modelRoutes } from './routes/models'
import { runOutputRoutes } from './routes/run-output'
import { runtimeConfigRoutes } from './routes/runtime-config'
import { skillRoutes } from './routes/skills'
import { syncAssetRoutes } from './routes/sync-assets'
import { taskRoutes } from './routes/tasks'
import { teamProductionRoutes } from './routes/team-production'
import { trendsRoutes } from './routes/trends'
import { videoAnalysisRoutes } from './routes/video-analysis'
import { type AssetVerdict, videoAssetRoutes } from './routes/video-assets'
import { workspaceSyncRoutes } from './routes/workspace-sync'
import { createWritingResponder, writingRoutes } from './routes/writing'
import { createSkillShelf } from './skills/shelf'
import { openState } from './state'
import { createWorkspaceSync } from './sync/service'
import { createTaskEvents } from './task-events'
import { createVideoJobs } from './videos/jobs'
import { createWatcher } from './videos/watcher'
import { assertNoWebPage } from './web/gate'
import { createWebEdition } from './web/start'
import { createReplyQueue } from './writing/replies'
import { createUpstream } from './writing/upstream'
import type { UpstreamOptions } from './writing/upstream-options'

export interface LocalCloudOptions {
  /** Where accounts, sessions and the port are kept. Without it nothing outlives `stop`. */
  dataDir?: string
  /** Overrides the kept port. */
  port?: number
  /** The model that answers writing requests. Without one the cloud answers with sample text. */
  upstream?: UpstreamOptions
  /** The model that draws pictures. Without one the cloud draws sample pictures. */
  imageUpstream?: UpstreamOptions
  /** The model that speaks. Without one a voice is a few tones. */
  speechUpstream?: UpstreamOptions
  /** The model that sees pictures, and so watches videos. Without one their analysis is a sample. */
  videoUpstream?: UpstreamOptions
  /** The model that makes videos. Without one they are samples. */
  filmUpstream?: UpstreamOptions
  /** Opens the runtime configuration. Without it nobody can read that. */
  configToken?: string
  accessTokenSeconds?: number
  /** A test's stand-in for a service that this cloud does not have. They are asked first. */
  routes?: Route[]
  /** Requests are kept in memory, passwords included, unless this is false. */
  record?: boolean
}

export type LocalCloud = Awaited<ReturnType<typeof startLocalCloud>>

/** A loopback server in the place of the maker's cloud, for working offline and for tests. */
export async function startLocalCloud(options: LocalCloudOptions = {}) {
  const upstream = options.upstream && createUpstream(options.upstream)
  const painter = createPainter(options.imageUpstream)
  const speaker = withSpeechSwitches(createSpeaker(options.speechUpstream))
  const videoUpstream = options.videoUpstream && createUpstream(options.videoUpstream)
  const store = await openState(options.dataDir)
  const accounts = new Accounts(store, options.accessTokenSeconds ?? 3600)
  const { record, ...recording } = createRecorder()
  const faults = createFaults()
  const models = defaultModelLists(
    upstream ? options.upstream?.model || '自备模型' : '示例',
    painter.name,
    speaker.name,
    lineLimits(options.upstream),
  )
  const replies = createReplyQueue()
  const taskEvents = createTaskEvents()
  const imageTasks = createImageTaskStore(store, options.dataDir)
  const handover = createHandover(options.dataDir)
  const imageJobs = createImageJobs(imageTasks, painter, taskEvents, handover)
  const watcher = createWatcher(videoUpstream, options.videoUpstream?.model)
  const videoJobs = createVideoJobs(store, watcher, handover, options.dataDir)
  const skills = createSkillShelf()
  const ipFeed = createIpFeedShelf()
  const sharedBooks = createBookShelf(store, options.dataDir)
  const sync = createWorkspaceSync(store, options.dataDir)
  const canvas = createCanvasService({
    ...{ store, dataDir: options.dataDir, addresses: sync.addresses, events: taskEvents },
    ...{ paintedBy: painter.name, speaker, filmUpstream: options.filmUpstream },
  })
  const assetVerdicts: AssetVerdict[] = []
  const runtimeConfig: UnknownRecord = {}
  const codingAgent: UnknownRecord = {}
  const respond = createWritingResponder(replies, upstream)

  let servedPort = 0
  // The hosts of its accounts need a folder for their books.
  const web =
    options.dataDir === undefined
      ? undefined
      : createWebEdition({ dataDir: options.dataDir, db: sync.db, accounts, cloudUrl: () => loopbackUrl(servedPort) })

  const dispatch: Dispatch = {
    routes: [
      ...(options.routes ?? []),
      ...(web?.gatewayRoutes ?? []),
      identityRoute(store),
      ...feishuRoutes(),
      ...accountRoutes(accounts),
      ...modelRoutes(models, upstream?.asEstimated),
      ...writingRoutes(respond),
      ...agentRoutes(models, respond, codingAgent),
      ...humanizeRoutes(upstream),
      ...runOutputRoutes(),
      ...skillRoutes(skills),
      ...deconstructionRoutes(sharedBooks),
      ...imageRoutes(imageTasks, imageJobs),
      ...taskRoutes(imageTasks, canvas.videoTasks, taskEvents),
      ...canvas.routes,
      ...audioRoutes(speaker),
      ...videoAssetRoutes(assetVerdicts),
      ...videoAnalysisRoutes(videoJobs),
      ...workspaceSyncRoutes(sync),
      ...syncAssetRoutes(sync),
      ...teamProductionRoutes(sync),
      ...trendsRoutes(),
      ...ipFeedRoutes(ipFeed),
      ...runtimeConfigRoutes(runtimeConfig, options.configToken),
      ...(web?.routes ?? []),
    ],
    open: web?.open ?? (async (received) => received),
    admit: web?.admit ?? assertNoWebPage,
    authenticate: (head) =>
      (!head.headers.authorization && web?.authenticate(head)) || accounts.authenticate(head.headers.authorization),
    record: options.record === false ? () => {} : record,
    takeFault: faults.take,
  }
  const ports = createPorts(() =>
    createServer({ keepAliveTimeout: 65_000 }, (request, response) => handleRequest(dispatch, request, response)),
  )
  const keepsPort = options.dataDir && options.port === undefined
  servedPort = await (keepsPort ? openKeptPorts(ports, store) : ports.open(options.port ?? 0)).catch(async (error) => {
    await ports.stop()
    throw error
  })

  async function end(finishes: boolean): Promise<void> {
    // What they still have to send goes through this server.
    await web?.stop()
    const unfinished = finishes ? await handover.announce() : 0
    const closed = ports.stop()
    await Promise.all([closed, canvas.videoTasks.stop()])
    await store.release()
    sync.close()
    if (unfinished) {
      console.warn(`模型还有 ${unfinished} 项没有做完，本地云会在后台等它（最多 10 分钟），结果在下次启动后收到。`)
      await handover.finished()
    }
    await Promise.all([imageJobs.stop(), videoJobs.stop()])
    await Promise.all([upstream?.close(), speaker.close?.(), videoUpstream?.close()])
  }

  // On a full disk the books must still open; the next sign-in writes the state, or tells why not.
  await store.save().catch((error) => console.warn(`[local-cloud] 端口没有记下：${errorMessage(error)}`))
  // Not earlier: until now the folder might have been another process's.
  imageJobs.resume()
  videoJobs.resume()
  canvas.videoTasks.resume()

  return {
    url: loopbackUrl(servedPort),
    ...recording,
    /** What `/api/user/models` answers; a test may change it. */
    models,
    /** The `configs` of the runtime configuration: no lines, until a test adds some. */
    runtimeConfig,
    /** A test may change the coding agent's part of the bootstrap answers: `enabled`, `selectedModelKey` … */
    codingAgent,
    images: imageJobs.switches,
    /** Voices, and speech of the canvas. */
    speech: speaker.switches,
    /** Analyses of videos. */
    videos: videoJobs.switches,
    /** Videos that are made for the canvas. */
    videoTasks: canvas.videoTasks.switches,
    /** The models that make media for the canvas; a test may change its members. */
    mediaCatalog: canvas.catalog,
    /** Jobs of the browser edition that run on the authors' machines. Nothing without a data directory. */
    externalJobs: web?.externalJobs,
    /** A switch for tests: the file with this hash is lost, though the works still name it. */
    loseFile: (sha256: string) => sync.files.remove(sha256),
    /** A test may publish, withdraw and disable skills. */
    skills,
    /** A test may publish releases of the IP feed, and alter a byte of one. */
    ipFeed,
    /** Changes the stored package of a shared book, as a damaged disk would. */
    alterPackage: sharedBooks.alterPackage,
    fault: faults.add,
    queueReply: replies.add,
    queueAssetVerdict: (...verdicts: AssetVerdict[]) => void assetVerdicts.push(...verdicts),
    expireAccessTokens: () => accounts.expireAccessTokens(),
    revokeSessions: () => accounts.revokeSessions(),
    stop: () => end(false),
    /** Also waits for what a model is making, and leaves that to the next cloud. */
    finish: () => end(true),
  }
}

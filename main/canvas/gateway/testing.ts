import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { LocalCloudOptions } from '@local-cloud/start'
import { createVisualLines } from '@main/ai/model/visual-lines'
import { startTestImages } from '@main/images/testing'
import { cloudSkillOperations } from '@main/skills/cloud/operations'
import { createCloudSkillService } from '@main/skills/cloud/service'
import { createOpenOrders } from '@main/support/open-orders'
import type { CanvasModelCatalog } from '@shared/canvas/catalog/types'
import { onTestFinished } from 'vitest'
import { localCloudMediaDependencies } from '../media-fetch/local-cloud'
import { createImprovedPrompts } from '../session/improved-prompts'
import type { CanvasGatewayOptions } from './options'
import { VqCanvasCloudGateway } from './server'
import { createManagedSeedanceOutputPersister } from './video/persist-output'

export const TEST_SCOPE = { projectId: 'project-1', chapterId: 'chapter-1' }

export interface TestGatewayOptions {
  cloud?: LocalCloudOptions
  /** Whatever the host should say or do in this test. Otherwise it has nothing, and fails where it should act. */
  options?: Partial<CanvasGatewayOptions>
}

const unexpected = (name: keyof CanvasGatewayOptions) => async () => {
  throw new Error(`This test has no ${name}`)
}

/** A running gateway of a signed-in host, against a local cloud that records what it is asked. */
export async function startTestGateway({ cloud, options }: TestGatewayOptions = {}) {
  const setup = await startTestImages({ cloud })
  const { client, tasks, images, directory } = setup
  const diagnostics: string[] = []
  const outputRoot = join(directory, 'outputs', TEST_SCOPE.projectId, TEST_SCOPE.chapterId)
  /** A test may change it. */
  const catalog: CanvasModelCatalog = {
    ...(await client.fetchDuskmereUserModels()),
    image: [],
    video: [],
    audio: [],
    mediaTools: {},
  }
  const media = localCloudMediaDependencies(client.cloudUrl)
  const gateway = new VqCanvasCloudGateway({
    cloudFetch: client.duskmereCloudFetch,
    getDuskmerePublicSession: client.getDuskmerePublicSession,
    cloudImages: images,
    cloudTasks: tasks,
    getManagedModelCatalog: async () => catalog,
    desktopConfigReadToken: '',
    managedReferenceDownload: media,
    uploadFetch: client.duskmereUploadToSignedUrl,
    mediaKitStorageSuffix: '.local-cloud.invalid',
    cloudSkills: createCloudSkillService({
      cloud: client,
      userDataDir: directory,
      appVersion: '1.2.3',
      worker: cloudSkillOperations,
    }),
    visionModels: createVisualLines(client),
    runManagedCodexTask: unexpected('runManagedCodexTask'),
    getProjectId: () => TEST_SCOPE.projectId,
    onDiagnostic: (text) => void diagnostics.push(text),
    getRequestOrigins: () => [],
    getGenerationTaskContext: () => ({ ...TEST_SCOPE, outputRoot, ffprobe: 'ffprobe' }),
    selectDownloadSavePath: unexpected('selectDownloadSavePath'),
    getManagedAssets: () => [],
    getChapterIds: () => undefined,
    getStoryboardContext: async () => ({}),
    resolveLocalAssetSource: async () => null,
    resolveExistingReference: async () => undefined,
    listUnifiedCanvasSkills: async () => [],
    resolveNativeCanvasSkill: unexpected('resolveNativeCanvasSkill'),
    ...createManagedSeedanceOutputPersister({ downloadDependencies: media }),
    improvedPrompts: createImprovedPrompts(createOpenOrders(join(directory, 'open-orders.json')))(directory),
    persistTidewrenStoryboardComposite: unexpected('persistTidewrenStoryboardComposite'),
    ...options,
  })
  onTestFinished(() => gateway.stop())
  const { port, token } = await gateway.start()

  /** Asks as the canvas backend does. */
  function request(path: string, { headers, ...init }: RequestInit = {}): Promise<Response> {
    const sent = new Headers(headers)
    if (!sent.has('x-vq-canvas-gateway-token')) sent.set('x-vq-canvas-gateway-token', token)
    return fetch(`http://127.0.0.1:${port}${path}`, { ...init, headers: sent })
  }

  const post = (path: string, body: unknown, headers?: Record<string, string>) =>
    request(path, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })

  return { ...setup, gateway, port, token, catalog, diagnostics, outputRoot, request, post }
}

/** A canvas backend that serves these media, and notes what it was asked for and with which token. */
export async function startTestCanvas(media: Record<string, { type: string; bytes: Buffer }>) {
  const read: string[] = []
  const server = createServer(({ url = '', headers }, response) => {
    read.push(`${url} ${headers['x-vq-canvas-token']}`)
    response.writeHead(200, { 'content-type': media[url]?.type }).end(media[url]?.bytes)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { origin, read, headers: { 'x-vq-canvas-origin': origin, 'x-vq-canvas-source-token': 'plum' } }
}

import { createHash } from 'node:crypto'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { ASSET_KIND_LIST } from '@shared/assets/kinds'
import type { RequestMember, RequestOf } from '@shared/channels'
import {
  cloudAssetMediaReference,
  isCloudAssetMediaReference,
  parseCloudAssetMediaReference,
} from '@shared/images/references'
import type { AssetImageVariant } from '@shared/images/types'
import { asRecord, asText, trimmedList } from '@shared/values'
import { TICKET } from '@shared/web-edition/page-proof'
import { Refusal } from '../http'
import {
  relayAs,
  type WebBackend,
  type WebFamily,
  type WebHandler,
  type WebRequest,
  type WebRoute,
  webRoute,
} from './backend'
import { saveAsDownload } from './downloads'
import { HostEndedError } from './hosts'
import { newTicket, TICKET_MS } from './sessions'
import type { UploadedMedia } from './uploaded-media'

const NOT_FOUND = '图片不存在'
const PICTURE_GOES_ON = '网页版的后台进程已中断。图片可能还在生成，完成后会自动出现；请先等一等，再决定是否重新生成'
const DATA_URL = /^data:(image\/[\w.+-]+);base64,/

/** A picture must not be able to act as a page of the studio, whatever it holds. */
const PICTURE_HEADERS = {
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
  'x-content-type-options': 'nosniff',
  // Asked for again each time: the next account in this browser must not find it.
  'cache-control': 'private, no-cache',
}

/** The project in whose folder or library a picture lies. */
const projectOfImage = (path: string) =>
  parseCloudAssetMediaReference(path)?.projectId ?? /^assets\/projects\/([^/]+)\//.exec(path)?.[1] ?? ''

const toId = (path: string) => Buffer.from(path).toString('base64url')
const fromId = (id?: string) => Buffer.from(asText(id), 'base64url').toString()

/** The address of a whole picture. It changes with the content, since a file can be replaced. */
function addressOf(path: string, content: string, ticket: string): string {
  const version = createHash('sha256').update(content).digest('base64url').slice(0, 16)
  const query = new URLSearchParams({ projectId: projectOfImage(path), v: version, [TICKET]: ticket })
  return `/api/vq-web/media/${toId(path)}?${query}`
}

/** Thumbnails come along with the answer. A whole picture has an address, which a page can hold for little. */
async function readImage({ request, answer, call, relay }: WebRequest): Promise<void> {
  const { query } = request
  const path = asText(query.get('path'))
  const { answer: thumbnail } = await call('readAssetImage', { path, variant: 'thumbnail' })
  if (query.get('variant') === 'thumbnail') return answer.json(thumbnail)
  if (!thumbnail.success || !projectOfImage(path)) return relay('readAssetImage', { path })
  const url = addressOf(path, asText(thumbnail.dataUrl), newTicket(request))
  await answer.json({ success: true, url, expiresAt: new Date(Date.now() + TICKET_MS).toISOString() })
}

async function sendImage({ answer, call }: WebRequest, path: string, variant: AssetImageVariant): Promise<void> {
  const { answer: image } = await call('readAssetImage', { path, variant })
  const dataUrl = image.success ? asText(image.dataUrl) : ''
  const [head = '', type = ''] = DATA_URL.exec(dataUrl) ?? []
  if (!head) throw new Refusal(404, NOT_FOUND)
  await answer.send(200, type, Buffer.from(dataUrl.slice(head.length), 'base64'), PICTURE_HEADERS)
}

/** The library of a project's team. Its pictures get addresses that a browser can show. */
async function readLibrary({ request, answer, call }: WebRequest): Promise<void> {
  const projectId = asText(request.query.get('projectId'))
  const query = new URLSearchParams({ [TICKET]: newTicket(request) })
  const { answer: library } = await call('getWorkspaceCloudAssetLibrarySnapshot', { projectId })
  if (!library.success || !library.snapshot) return answer.json(library)
  const media = library.snapshot.media.map((medium) => ({
    ...medium,
    url: `/m/${toId(cloudAssetMediaReference(projectId, asText(medium.id)))}?${query}`,
  }))
  await answer.json({ ...library, snapshot: { ...library.snapshot, media } })
}

/** The host knows whose picture it is, draws it through the cloud and stores it. */
const generate: WebHandler = async ({ relay, fields }) => {
  const kind = ASSET_KIND_LIST.find(({ entityType }) => entityType === fields.targetType)
  if (fields.background === true) return relay('generateCharacterImageBackground', fields)
  if (!kind) return relay('generateImage', fields)
  await relay(kind.generateMember, fields).catch((error) => {
    // The next host collects the picture. Whoever orders it again pays twice.
    throw error instanceof HostEndedError ? new Error(PICTURE_GOES_ON) : error
  })
}

const redraw =
  (member: 'editGraphAssetImage' | 'upscaleSceneAssetImage'): WebHandler =>
  ({ relay, fields }) => {
    const lists = ['imagePaths', 'referenceImageDataUrls'].map((name) => [name, trimmedList([fields[name]].flat())])
    return relay(member, { ...fields, ...Object.fromEntries(lists) })
  }

/** What was just made has been stored; the page only wants to know what there is now. */
const tellStored =
  (...names: string[]): WebHandler =>
  ({ answer, fields }) => {
    const generated = asRecord(fields.generated)
    return answer.json({ success: true, ...Object.fromEntries(names.map((name) => [name, generated[name]])) })
  }

const withQuery =
  <M extends RequestMember>(member: M, ...names: (keyof RequestOf<M> & string)[]): WebHandler =>
  ({ relay, request: { query } }) =>
    relay(member, Object.fromEntries(names.map((name) => [name, query.get(name) ?? undefined])))

/** By their `task`: what the AI reads out of pictures. */
export const PICTURE_TASKS: Record<string, WebHandler> = {
  'extract-scene-color-palette-prompt': ({ relay, fields }) => relay('extractSceneColorPalettePrompt', fields),
  'analyze-visual-style-references': ({ relay, fields }) => relay('analyzeVisualStyleReferences', fields),
}

const takeCover: WebHandler = async ({ files: [file], answer, call }) => {
  const { answer: cover } = await call('pickCoverImage', undefined)
  // Where the upload lay for a moment is nothing to the page.
  await answer.json(cover.success ? { ...cover, filePath: file?.name } : cover)
}

const pictureRoutes: WebRoute[] = [
  webRoute('GET', '/assets', (request) => {
    const action = request.request.query.get('action')
    if (action === 'listPublicationStatuses')
      return withQuery('listWorkspaceImagePublicationStatuses', 'projectId')(request)
    if (action === 'assetLibrarySnapshot') return readLibrary(request)
    return readImage(request)
  }),
  webRoute('GET', '/media/:id', async (request) => {
    const path = fromId(request.params.id)
    const projectId = projectOfImage(path)
    if (!projectId || projectId !== request.request.query.get('projectId')) throw new Refusal(404, NOT_FOUND)
    await sendImage(request, path, 'full')
  }),
  webRoute('GET', '/m/:id', async (request) => {
    const reference = fromId(request.params.id)
    if (!isCloudAssetMediaReference(reference)) throw new Refusal(404, NOT_FOUND)
    await sendImage(request, reference, 'thumbnail')
  }),
  webRoute('POST', '/media/light', ({ relay, fields }) => relay('renderAnnotatedAssetImage', fields)),
  webRoute('POST', `${IMAGE_GATEWAY_PATH}/generate`, generate),
  webRoute('POST', `${IMAGE_GATEWAY_PATH}/edit`, redraw('editGraphAssetImage')),
  webRoute('POST', `${IMAGE_GATEWAY_PATH}/upscale`, redraw('upscaleSceneAssetImage')),
  webRoute('GET', `${IMAGE_GATEWAY_PATH}/tasks`, (request) =>
    request.request.query.get('mode') === 'recover'
      ? request.relay('recoverWorkspaceImageTasks', undefined)
      : withQuery('listCloudMediaHistory', 'projectId')(request),
  ),
]

const voiceRoutes: WebRoute[] = [
  webRoute('POST', '/api/desktop/audio/generate', ({ relay, fields }) => relay('generateCharacterVoice', fields)),
  webRoute('GET', '/voices', withQuery('readCharacterVoice', 'projectId', 'characterId', 'voiceId')),
  {
    method: 'DELETE',
    path: '/voices',
    handle: withQuery('deleteCharacterVoice', 'projectId', 'characterId', 'voiceId'),
  },
]

export function mediaFamily(backend: WebBackend, uploads: UploadedMedia): WebFamily {
  const takeUpload: WebRoute = {
    method: 'POST',
    path: '/assets/upload',
    // A cover comes without its project.
    handle: (request) => (request.fields.projectId === undefined ? takeCover : uploads.receive)(request),
  }
  return {
    // An uploaded file has an address like that of a picture.
    routes: [uploads.route, takeUpload, ...pictureRoutes, ...voiceRoutes],
    actions: {
      '/assets': {
        syncGeneratedAssetImage: tellStored('images', 'addedImages'),
        editGraphAssetImage: relayAs('editGraphAssetImage'),
        upscaleSceneAssetImage: relayAs('upscaleSceneAssetImage'),
        validateCharacterAssets: relayAs('validateCharacterAssets'),
        validateAllCharacterAssets: relayAs('validateAllCharacterAssets'),
        saveCoverImage: saveAsDownload(backend, 'saveCoverImage'),
        downloadCharacterTemplateImage: saveAsDownload(backend, 'downloadCharacterTemplateImage'),
      },
      '/voices': {
        // A form with a file names no action.
        '': ({ relay, fields }) => relay('uploadCharacterVoice', fields),
        syncGenerated: tellStored('voiceReference', 'generatedVoiceReference', 'voiceReferenceHistory'),
        export: saveAsDownload(backend, 'saveCharacterVoice'),
        restore: relayAs('restoreCharacterVoice'),
      },
    },
  }
}

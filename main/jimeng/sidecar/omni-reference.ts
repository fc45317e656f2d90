// Videos that are made from pictures, videos and sounds.
import { runConcurrent } from '@shared/async/run-concurrent'
import { resolveCanvasReferenceMediaDisplayName } from '@shared/canvas/media-references'
import { asRecord, scalarText } from '@shared/values'
import { ensureCredit } from './account'
import { referenceVideoAspectRatio } from './aspect-ratio'
import { jimengBrowserFetch } from './browser-route'
import { historyIdOf } from './draft'
import { JimengError } from './error'
import type { OmniReferenceMaterial } from './meta-list'
import { resolveVideoModelConfig } from './model-tables'
import { throwIfCancelled } from './polling'
import { GENERATE_PATH } from './requests'
import { jimengSettings } from './settings'
import type { GenerationCallbacks, VideoOptions } from './task'
import { uploadFile, uploadMediaFile } from './upload'
import { REFERENCE_DRAFT_VERSION, referenceVideoRequestBody } from './video-draft'
import { referenceVideoDuration, videoTerms } from './video-terms'

const IMAGE_UPLOADS_AT_ONCE = 3

/**
 * The first column names the fields of Sources, and "as const" keeps them as literal types so that
 * sourcesOf can index with them.
 */
const LIMITS = [
  ['images', '图片', 9],
  ['videos', '视频', 3],
  ['audios', '音频', 3],
] as const

interface Sources {
  images: string[]
  videos: string[]
  audios: string[]
}

function sourcesOf({ images = [], videos = [], audios = [] }: VideoOptions): Sources {
  // Empty entries go before the count, so ten images of which one is empty still pass the limit of
  // nine.
  const sources = { images: images.filter(Boolean), videos: videos.filter(Boolean), audios: audios.filter(Boolean) }
  for (const [kind, name, max] of LIMITS) {
    if (sources[kind].length > max) throw new JimengError('MATERIAL_LIMIT', `全能参考${name}最多 ${max} 个`)
  }
  // Sounds alone are not enough: at least one picture or video has to be there.
  if (sources.images.length || sources.videos.length) return sources
  throw new JimengError('MATERIAL_REQUIRED', '全能参考至少需要 1 个图片或视频素材')
}

/** Image data have no name. */
const fileNameOf = (source: string) => (source.startsWith('data:') ? '' : source.slice(source.lastIndexOf('/') + 1))

/** In the order of the sources. The first failure ends the call, and no further upload starts. */
async function uploadImages(
  sources: readonly string[],
  sessionId: string,
  options: VideoOptions,
  shouldCancel: GenerationCallbacks['shouldCancel'],
): Promise<OmniReferenceMaterial[]> {
  const materials: OmniReferenceMaterial[] = []
  const failures: unknown[] = []
  // Catches its own error rather than throwing, so that uploads already under way can settle while
  // shouldStop keeps new ones from starting.
  const upload = async ([index, source]: [number, string]) => {
    try {
      const { image_uri: uri } = await uploadFile(sessionId, source, options.localMediaAccessToken)
      // Written by index, because with three uploads at once a later picture may finish first.
      materials[index] = { type: 'image', source, name: fileNameOf(source), uri }
    } catch (error) {
      failures.push(error)
    }
  }
  const shouldStop = () => failures.length > 0 || !!shouldCancel?.()
  await runConcurrent([...sources.entries()], IMAGE_UPLOADS_AT_ONCE, upload, shouldStop)
  // The failure that happened first is thrown, and it takes precedence over a cancellation.
  if (failures.length) throw failures[0]
  // A cancelled run may have left gaps in the array, so it must not be returned.
  throwIfCancelled(shouldCancel)
  return materials
}

async function uploadMaterials(
  { images, videos, audios }: Sources,
  sessionId: string,
  options: VideoOptions,
  shouldCancel: GenerationCallbacks['shouldCancel'],
): Promise<OmniReferenceMaterial[]> {
  const { localMediaAccessToken, characterVoiceBindings } = options
  const materials = await uploadImages(images, sessionId, options, shouldCancel)
  // Videos and sounds go up one at a time, with a look at the cancellation before each.
  for (const source of videos) {
    throwIfCancelled(shouldCancel)
    const medium = await uploadMediaFile(sessionId, source, 'video', localMediaAccessToken)
    materials.push({ type: 'video', source, name: fileNameOf(source), ...medium })
  }
  for (const [index, source] of audios.entries()) {
    throwIfCancelled(shouldCancel)
    const medium = await uploadMediaFile(sessionId, source, 'audio', localMediaAccessToken)
    // kindIndex counts sounds from one, apart from the pictures and videos before them.
    const reference = { kind: 'audio', source, kindIndex: index + 1, characterVoiceBindings } as const
    materials.push({ type: 'audio', source, name: resolveCanvasReferenceMediaDisplayName(reference), ...medium })
  }
  // Catches a cancellation that came during the last upload, before anything is submitted.
  throwIfCancelled(shouldCancel)
  return materials
}

/**
 * Built anew for each submission, since webId takes the current time.
 */
function submissionUrl(): string {
  const { baseUrl, videoAppId, videoWebVersion } = jimengSettings()
  const url = new URL(GENERATE_PATH, baseUrl)
  url.search = new URLSearchParams({
    aid: String(videoAppId),
    device_platform: 'web',
    region: 'cn',
    webId: String(Date.now()),
    da_version: REFERENCE_DRAFT_VERSION,
    web_component_open_flag: '1',
    commerce_with_input_video: '1',
    web_version: videoWebVersion,
    aigc_features: 'app_lip_sync',
  }).toString()
  return url.href
}

/** Answers the id of the record that the service has opened. */
export async function submitOmniReferenceVideo(
  model: string,
  prompt: string,
  options: VideoOptions,
  sessionId: string,
  shouldCancel: GenerationCallbacks['shouldCancel'],
): Promise<string> {
  // The model, the resolution and the sources are looked at first, then the credit, and only then
  // do uploads start, so an order that fails early costs no transfer.
  const config = resolveVideoModelConfig(model)
  const terms = videoTerms(config, options.resolution, true)
  const sources = sourcesOf(options)
  await ensureCredit(sessionId)
  const materials = await uploadMaterials(sources, sessionId, options, shouldCancel)
  const order = {
    ...terms,
    prompt,
    ratio: referenceVideoAspectRatio(options.ratio),
    duration: referenceVideoDuration(config, options.duration),
  }
  // The materials go in upload order together with the bindings, whose addresses are matched
  // against each material's source.
  const body = referenceVideoRequestBody(order, materials, options.characterVoiceBindings)
  const answer = asRecord(await jimengBrowserFetch(sessionId, submissionUrl(), body))
  // An answer without ret counts as accepted. Number also takes a ret that comes as text, such as
  // "0".
  const { ret = 0, errmsg, data } = answer
  if (Number(ret) !== 0) {
    // Only 5000 is told apart as a lack of credits; other codes share the general failure, with
    // the service's own message if it has one.
    const code = Number(ret) === 5000 ? 'INSUFFICIENT_CREDITS' : 'VIDEO_GENERATION_FAILED'
    throw new JimengError(code, scalarText(errmsg) || '即梦全能参考提交失败')
  }
  // The id is looked for under data first, then in the answer itself. An accepted answer without
  // one is an error, as there would be nothing to poll.
  const historyId = historyIdOf(data) || historyIdOf(answer)
  if (historyId) return historyId
  throw new JimengError('VIDEO_GENERATION_FAILED', '全能参考提交未返回记录 ID')
}

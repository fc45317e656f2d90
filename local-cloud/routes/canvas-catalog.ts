import { CLOUD_IMAGE_MODEL } from '@shared/settings/cloud-lines'
import type { UnknownRecord } from '@shared/values'
import type { Route } from '../route'

const IMAGE_LINE = 'desktop-line:local'
const VIDEO_LINE = 'desktop-local-seedance-api'
const SPEECH_LINE = 'desktop-line:speech'
const RATIOS = ['16:9', '9:16']

/** What the canvas can have made here. The names say who really makes it. */
export function defaultMediaCatalog(paintedBy: string, filmedBy: string, spokenBy: string): UnknownRecord {
  const model = (type: string, provider: string, modelId: string, name: string, more: object) => ({
    type,
    provider,
    modelId,
    modelKey: `${provider}::${modelId}`,
    name,
    enabled: true,
    ...more,
  })
  const speech = { mediaLine: { providerKey: 'volcengine-speech' } }
  return {
    mediaCatalogVersion: 1,
    revision: 1,
    providerPool: [IMAGE_LINE, VIDEO_LINE, SPEECH_LINE].map((id) => ({ id, name: '本地云', hasApiKey: true })),
    models: [
      model('image', IMAGE_LINE, CLOUD_IMAGE_MODEL, `图片（${paintedBy}）`, {
        capabilities: { ratios: [...RATIOS, '1:1'], resolutions: ['1K', '2K', '4K'], maxImages: 4 },
      }),
      model('video', VIDEO_LINE, 'local-video', `视频（${filmedBy}）`, {
        mediaLine: { providerKey: 'local', protocol: 'seedance-proxy' },
        capabilities: {
          minDuration: 4,
          maxDuration: 15,
          ratios: RATIOS,
          resolutions: ['720p'],
          maxImages: 9,
          maxVideos: 3,
          maxAudios: 3,
          supportsFrameMode: true,
        },
      }),
      model('audio', SPEECH_LINE, 'seed-audio-1.0', `配音（${spokenBy}）`, speech),
      model('audio', SPEECH_LINE, 'seed-tts-2.0', `朗读（${spokenBy}）`, speech),
    ],
  }
}

export function canvasCatalogRoutes(catalog: UnknownRecord): Route[] {
  const path = '/api/desktop/canvas-pro/api/config'
  return [{ method: 'GET', path, handle: ({ answer }) => answer.json(catalog) }]
}

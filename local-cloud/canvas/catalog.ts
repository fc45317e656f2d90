import { VOLCENGINE_DEFAULT_MODEL_KEY } from '@shared/cloud/model-choice'
import type { UnknownRecord } from '@shared/values'

const RATIOS = ['16:9', '9:16']

const SPEECH_PROVIDER = 'volcengine-speech'
export const SPEECH_MODEL_KEY = `${SPEECH_PROVIDER}::seed-tts-2.0`

interface Makers {
  paintedBy: string
  filmedBy: string
  /** The author's own model takes one picture, with which the video opens. */
  filmsFromOneFrame: boolean
  spokenBy: string
  /** The author's own model has voices and a pace, and takes nothing else. */
  speaksWithVoices: boolean
}

const model = (type: string, provider: string, modelId: string, name: string, more: UnknownRecord) => ({
  ...{ type, provider, modelId, name, modelKey: `${provider}::${modelId}`, enabled: true },
  ...more,
})

/** The speaker has one format, so nothing else is offered. */
const speechOf = ({ speaksWithVoices }: Makers) => ({
  mediaLine: { providerKey: SPEECH_PROVIDER },
  capabilities: {
    formats: ['wav'],
    sampleRates: [24_000],
    supportsSpeaker: speaksWithVoices,
    ...(speaksWithVoices && { supportsLoudness: false, supportsPitch: false }),
    supportsReferenceAudio: false,
    supportsReferenceImage: false,
  },
})

/** The models that make media for the canvas. Their names say who really answers. */
export function defaultMediaCatalog(makers: Makers): UnknownRecord {
  const { paintedBy, filmedBy, filmsFromOneFrame, spokenBy } = makers
  const image = model('image', 'desktop-line:local', 'gpt-image-2.5-flare', `作图（${paintedBy}）`, {
    topImage: true,
    capabilities: { ratios: [...RATIOS, '1:1', '4:3', '3:4'], resolutions: ['1K', '2K'], maxImages: 4 },
  })
  const video = model('video', 'desktop-local-seedance-api', 'local-video', `视频（${filmedBy}）`, {
    mediaLine: { providerKey: 'local', protocol: 'seedance-proxy' },
    capabilities: {
      ...{ minDuration: 4, maxDuration: 15, defaultDuration: 5 },
      ...{ ratios: RATIOS, resolutions: ['720p', '480p'], defaultResolution: '720p' },
      ...(filmsFromOneFrame
        ? { maxImages: 1, maxVideos: 0, maxAudios: 0, supportsLastFrame: false, supportsReferences: false }
        : { maxImages: 9, maxVideos: 3, maxAudios: 3, supportsGenerateAudio: true }),
      ...{ supportsTextToVideo: true, supportsFrameMode: true },
    },
  })
  return {
    mediaCatalogVersion: 1,
    revision: 1,
    defaultModels: {
      characterModel: image.modelKey,
      videoModel: video.modelKey,
      audioModel: VOLCENGINE_DEFAULT_MODEL_KEY,
    },
    models: [
      image,
      video,
      model('audio', SPEECH_PROVIDER, 'seed-audio-1.0', `声音（${spokenBy}）`, speechOf(makers)),
      model('audio', SPEECH_PROVIDER, 'seed-tts-2.0', `朗读（${spokenBy}）`, speechOf(makers)),
    ],
    providerPool: ['desktop-line:local', 'desktop-local-seedance-api', SPEECH_PROVIDER].map((id) => ({
      ...{ id, name: '本地云', hasApiKey: true, enabled: true },
    })),
  }
}

import type { CanvasVideoModel } from '@shared/canvas/catalog/types'

/** A model that makes videos of 4 to 15 seconds, from up to two images. */
export function aVideoModel(changes: Partial<CanvasVideoModel> = {}): CanvasVideoModel {
  return {
    value: 'desktop-local-seedance-api::film',
    label: '本地 · 片场',
    provider: 'desktop-local-seedance-api',
    providerName: '本地',
    pricing: null,
    aspectRatios: ['16:9', '9:16'],
    resolutions: ['480p', '720p'],
    defaultResolution: '720p',
    supportedReferenceTypes: ['text', 'image'],
    video: {},
    managedVideo: {
      protocol: 'seedance-proxy',
      line: 'local',
      modelId: 'film',
      capabilities: { maxImages: 2, maxVideos: 0, maxAudios: 0 },
    },
    supportsGenerateAudio: false,
    durationRange: { min: 4, max: 15, default: 5 },
    advancedParams: [],
    videoModes: [],
    ...changes,
  }
}

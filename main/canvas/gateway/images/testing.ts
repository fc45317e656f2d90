import type { CanvasImageModel } from '@shared/canvas/catalog/types'

/** A model that makes images from texts and from up to four images. */
export function anImageModel(changes: Partial<CanvasImageModel> = {}): CanvasImageModel {
  return {
    value: 'desktop-line:local::gpt-image-2.5-flare',
    label: '本地 · 画师',
    provider: 'desktop-line:local',
    providerName: '本地',
    pricing: null,
    aspectRatios: ['16:9'],
    resolutions: ['1K'],
    supportedReferenceTypes: ['text', 'image'],
    image: {},
    imageModes: [
      { label: '文生图', value: 'text-to-image', allowedInputs: { text: 10 } },
      { label: '图生图', value: 'image-to-image', allowedInputs: { text: 10, image: 4 } },
    ],
    ...changes,
  }
}

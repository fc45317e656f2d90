import { JIMENG_IMAGE_RATIOS, JIMENG_VIDEO_RATIOS } from '@shared/jimeng/models'
import { choice, isOneOf } from '@shared/values'

export type ImageAspectRatio = (typeof JIMENG_IMAGE_RATIOS)[number]

const SHAPES = [
  [/横屏|横版|宽屏/, '16:9'],
  [/竖屏|竖版|手机/, '9:16'],
  [/方形|正方/, '1:1'],
] as const

/** The shape that a prompt asks for, in numbers or else in words. */
function ratioInPrompt(prompt: string, ratios: readonly ImageAspectRatio[]): ImageAspectRatio | undefined {
  const named = Array.from(
    prompt.matchAll(/(?<!\d)(\d+)\s*[:：]\s*(\d+)/g),
    ([, width, height]) => `${width}:${height}`,
  )
  const inWords = SHAPES.find(([words]) => words.test(prompt))
  return named.find((ratio) => isOneOf(ratio, ratios)) ?? inWords?.[1]
}

/** The prompt decides only where the author left the picture square. */
export function imageAspectRatio(ratio: string | undefined, prompt: string): ImageAspectRatio {
  const chosen = choice(ratio, JIMENG_IMAGE_RATIOS, '1:1')
  return (chosen === '1:1' && ratioInPrompt(prompt, JIMENG_IMAGE_RATIOS)) || chosen
}

/** The prompt decides only where the ratio is none that the service knows. */
export function videoAspectRatio(ratio: string | undefined, prompt: string): string {
  const chosen = ratio || '16:9'
  return isOneOf(chosen, JIMENG_VIDEO_RATIOS) ? chosen : (ratioInPrompt(prompt, JIMENG_VIDEO_RATIOS) ?? '16:9')
}

export const referenceVideoAspectRatio = (ratio: string | undefined) => choice(ratio, JIMENG_VIDEO_RATIOS, '16:9')

import { JIMENG_IMAGE_RATIOS, JIMENG_VIDEO_RATIOS } from '@shared/jimeng/models'
import { choice, isOneOf } from '@shared/values'

export type ImageAspectRatio = (typeof JIMENG_IMAGE_RATIOS)[number]

// A phone or a wide television in the picture asks for no shape. What does stands alone between two breaks (竖屏，…),
// speaks of the picture itself (竖屏构图), or opens the prompt (一张竖版海报).
const BREAK = '[\\s，。；、：,.;:()（）【】]'
const FRAME = '(?:构图|画面|画幅|比例|视频|短剧|短片|拍摄|格式|版式|封面|壁纸)'
const OPENING = '^[^，。；,;]{0,4}一[张幅]'

const asks = (shape: string) =>
  new RegExp(`(?:^|${BREAK})(?:${shape})(?=$|${BREAK})|(?:${shape})的?${FRAME}|${OPENING}(?:${shape})`)

const SHAPES = [
  [asks('横屏|横版|宽屏'), '16:9'],
  [asks('竖屏|竖版'), '9:16'],
  [asks('正?方形|正方'), '1:1'],
] as const

const RATIO = '(?<!\\d)\\d+\\s*[:：]\\s*\\d+(?!\\d)'
const ASKED_RATIO = new RegExp(`(?<=^|${BREAK}|${FRAME}[为是]?|[长宽高]比)${RATIO}|${RATIO}(?=的|横|竖|${FRAME})`, 'g')

/** The shape that a prompt asks for, in numbers or else in words. */
function ratioInPrompt(prompt: string, ratios: readonly ImageAspectRatio[]): ImageAspectRatio | undefined {
  const named = prompt.match(ASKED_RATIO)?.map((ratio) => ratio.replace(/\s/g, '').replace('：', ':')) ?? []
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

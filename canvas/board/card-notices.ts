import { isSameValue } from '@shared/values'
import type { CanvasCard } from './card'

const OF_SCRIPT = {
  here: '本集正文在这份分镜之后改过，这个镜头仍按原来的正文。生成前请先核对。',
  elsewhere: '本集正文在这份分镜之后改过，这个镜头讲的没有变。',
  gone: '本集正文里已经没有这一段了，不用再生成。',
}

const OF_PICTURES = [
  ['usualLooks', '还没有图片，用的是平时的形象。'],
  ['newLooks', '比这份分镜新，用的仍是平时的形象。要用新形象，请换图片。'],
  ['formerStyles', '的图片是换画风之前的，提示词已经写的是新画风。'],
] as const

const urlOf = ({ url }: { url: string }) => url

/** What the author should know before he pays for the card. */
export function noticesOf({ segment, references }: CanvasCard): string[] {
  if (!segment) return []
  if (segment.isReplaced) return ['分镜里这一段已改动或删去，再生成仍按原来的内容。']
  const { scriptChange, brought } = segment
  const ofScript = scriptChange ? [OF_SCRIPT[scriptChange]] : []
  // Whoever has chosen other pictures since knows what they show.
  if (!isSameValue(references.map(urlOf), brought?.references.map(urlOf))) return ofScript
  const ofPictures = OF_PICTURES.flatMap(([field, told]) =>
    segment[field]?.length ? `“${segment[field].join('”“')}”${told}` : [],
  )
  return [...ofScript, ...ofPictures]
}

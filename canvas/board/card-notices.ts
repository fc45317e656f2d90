import type { CanvasCard } from './card'

const OF_SCRIPT = {
  here: '本集正文在这份分镜之后改过，这个镜头仍按原来的正文。生成前请先核对。',
  elsewhere: '本集正文在这份分镜之后改过，这个镜头讲的没有变。',
}

/** What the author should know before he pays for the card. */
export function noticesOf({ segment }: CanvasCard): string[] {
  if (!segment || segment.isReplaced) return []
  return segment.scriptChange ? [OF_SCRIPT[segment.scriptChange]] : []
}

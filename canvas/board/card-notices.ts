import type { CanvasCard } from './card'
import { holds } from './reference-marks'

const OF_SCRIPT = {
  here: '本集正文在这份分镜之后改过，这个镜头仍按原来的正文。生成前请先核对。',
  elsewhere: '本集正文在这份分镜之后改过，这个镜头讲的没有变。',
  gone: '本集正文里已经没有这一段了，不用再生成。',
}

/** What the author should know before he pays for the card, which has the references that go along. */
export function noticesOf({ segment, references }: CanvasCard): string[] {
  if (!segment) return []
  if (segment.isReplaced) return ['分镜里这一段已改动或删去，再生成仍按原来的内容。']
  const { scriptChange, pictureNotices = [], brought } = segment
  // Whoever has taken one off knows what the others show.
  const isAsBrought = brought?.references.every((one) => holds(references, one))
  return [...(scriptChange ? [OF_SCRIPT[scriptChange]] : []), ...(isAsBrought ? pictureNotices : [])]
}

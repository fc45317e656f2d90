// Which card belongs to which segment of a storyboard.
import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { readStoryboardVideo, wholePromptOf } from '@shared/canvas/storyboard-videos'
import { renamer } from '@shared/chapters/source-mark'
import { unquotedRenamed } from '@shared/storyboard/present-names'
import type { CanvasCard } from './card'
import { newCard, referenceTo } from './new-card'

/** A segment, with the card that it would get now. */
export interface StoryboardSegment {
  card: CanvasCard
  /** It alone. What is fixed for the whole film stands before it on the card. */
  text: string
  /** What makes another clip of it: no numbers, and of names only those that are said. */
  tellingOf: (text: string) => string
}

type Segments = readonly StoryboardSegment[]
type Pairing = [cards: readonly CanvasCard[], isOf: (card: CanvasCard, segment: StoryboardSegment) => boolean]

export function segmentsOf(
  documentId: string,
  { videos = [], segments = [], renamed, ratio: commonRatio, duration: commonDuration }: CanvasStoryboardContext,
): StoryboardSegment[] {
  const tellingOf = (text: string) => withoutNumbers(unquotedRenamed(text, renamer(renamed ?? [])))
  const parsed = videos.flatMap((video) => readStoryboardVideo(video) ?? [])
  return parsed.map(({ video, title, prompt: text, look, duration = commonDuration, ratio = commonRatio }) => {
    const entry = segments.find((segment) => segment.video === video)
    const { pictures = [], people, pictureNotices, scriptChange } = entry ?? {}
    const settings = {
      title: `视频 ${video}${title && ` · ${title}`}`,
      prompt: wholePromptOf({ look, prompt: text }),
      duration,
      ratio: ratio ?? '',
      references: pictures.flatMap((asset) => referenceTo(asset) ?? []),
    }
    const told = { people, pictureNotices, scriptChange }
    const segment = { documentId, video, brought: settings, duration, ratio, ...told }
    return { card: newCard('video', { ...settings, segment, isUntouched: true }), text, tellingOf }
  })
}

/** What the storyboard said when it brought the card. Earlier imports did not note it. */
const broughtBy = ({ segment, prompt }: CanvasCard) => segment?.brought?.prompt ?? prompt

/** A segment names its neighbours by their numbers, which change when another one is parted. */
const withoutNumbers = (text: string) => text.replace(/(视频(?:编号)?)[ \t]*\d+(?![\d.]*[ \t]*秒)/g, '$1')

export const hasPromptOf = (card: CanvasCard, next: CanvasCard) =>
  withoutNumbers(broughtBy(card)) === withoutNumbers(broughtBy(next))

export function hasTextOf(card: CanvasCard, { text, tellingOf }: StoryboardSegment): boolean {
  const [before, now] = [broughtBy(card), text].map(tellingOf)
  return before === now || (text !== '' && before!.endsWith(`\n\n${now}`))
}

export const hasNumberOf = (card: CanvasCard, next: StoryboardSegment) =>
  card.segment?.video === next.card.segment?.video

/** Answers the segments that have a card already, by the card's id, and the open ones. Earlier pairings come first. */
export function findSegments(segments: Segments, pairings: readonly Pairing[]) {
  const found = new Map<string, CanvasCard>()
  const open = new Set(segments)
  for (const [cards, isOf] of pairings) {
    for (const card of cards) {
      const next = found.has(card.id) ? undefined : [...open].find((candidate) => isOf(card, candidate))
      if (!next) continue
      found.set(card.id, next.card)
      open.delete(next)
    }
  }
  return { found, open: [...open] }
}

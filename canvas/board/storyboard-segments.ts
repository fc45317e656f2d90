// Which card belongs to which segment of a storyboard.
import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { readStoryboardVideo, wholePromptOf } from '@shared/canvas/storyboard-videos'
import { renamer } from '@shared/chapters/source-mark'
import { unquotedRenamed } from '@shared/storyboard/present-names'
import { cachedFor } from '@shared/values'
import type { CanvasCard } from './card'
import { newCard, referenceTo } from './new-card'

/** A segment, with the card that it would get now. */
export interface StoryboardSegment {
  card: CanvasCard
  /** What it tells by itself. What is fixed for the whole film stands before it on the card. */
  told: string
  toldBy: (card: CanvasCard) => string
}

type Segments = readonly StoryboardSegment[]
type Pairing = [cards: readonly CanvasCard[], isOf: (card: CanvasCard, segment: StoryboardSegment) => boolean]

export function segmentsOf(
  documentId: string,
  { videos = [], segments = [], renamed, ratio: commonRatio, duration: commonDuration }: CanvasStoryboardContext,
): StoryboardSegment[] {
  /** Another number makes no other clip, nor does another name that nobody says. */
  const tell = (text: string) => withoutNumbers(unquotedRenamed(text, renamer(renamed ?? [])))
  const toldBy = cachedFor((card: CanvasCard) => tell(broughtBy(card)))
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
    const notes = { people, pictureNotices, scriptChange }
    const segment = { documentId, video, brought: settings, duration, ratio, ...notes }
    return { card: newCard('video', { ...settings, segment, isUntouched: true }), told: tell(text), toldBy }
  })
}

/** What the storyboard said when it brought the card. Earlier imports did not note it. */
const broughtBy = ({ segment, prompt }: CanvasCard) => segment?.brought?.prompt ?? prompt

/** A segment names its neighbours by their numbers, which change when another one is parted. */
const withoutNumbers = (text: string) => text.replace(/(视频(?:编号)?)[ \t]*\d+(?![\d.]*[ \t]*秒)/g, '$1')

export const hasPromptOf = (card: CanvasCard, next: CanvasCard) =>
  withoutNumbers(broughtBy(card)) === withoutNumbers(broughtBy(next))

export const hasTextOf = (card: CanvasCard, { told, toldBy }: StoryboardSegment) =>
  toldBy(card) === told || (told !== '' && toldBy(card).endsWith(`\n\n${told}`))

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

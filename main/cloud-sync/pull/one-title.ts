// A text begins with the title of its chapter, and the scenes of an episode bear its number. Whoever gives it another one
// has not written in it.
import { carryHeading, retitled } from '@shared/chapters/heading'
import { followNumber } from '@shared/outline/moved-numbers'
import { extractShortDramaEpisodeNumber, normalizeShortDramaEpisodeTitle } from '@shared/text/episode-titles'
import { hasScenesOf } from '@shared/text/scene-numbers'
import { asText, type UnknownRecord } from '@shared/values'

function carried(chapter: UnknownRecord, title: unknown, countsScenesAnew = false): UnknownRecord {
  const [former, next] = [asText(chapter.title), asText(title)]
  const { summary } = retitled({ title: former, summary: asText(chapter.summary) }, next)
  return { ...chapter, summary, content: carryHeading(asText(chapter.content), former, next, countsScenesAnew) }
}

/** The episode as it may have been under another number, if that alone differs: it moves with the others. */
export const underFormerNumber = (chapter: UnknownRecord, formerTitle: unknown): UnknownRecord[] => {
  const [former, title] = [asText(formerTitle), asText(chapter.title)]
  const isMoved = former !== title && followNumber(former, former, title) === title
  return isMoved ? underFormerTitle(chapter, former).map((each) => ({ ...each, title: former })) : []
}

/** The texts that the chapter may have had under its former title. */
export const underFormerTitle = (chapter: UnknownRecord, title: unknown): UnknownRecord[] =>
  chapter.title === title ? [] : [false, true].map((countsScenesAnew) => carried(chapter, title, countsScenesAnew))

/**
 * An episode that both sides have moved has the team's number for now: nobody has written that, and what was added here
 * moves it on afterwards.
 */
export function underTeamsNumber({ base, own, now }: Record<'base' | 'own' | 'now', UnknownRecord>): UnknownRecord {
  const [former, held, number] = [base, own, now].map(({ title }) => extractShortDramaEpisodeNumber(asText(title)))
  if (!former || !held || !number || [former, number].includes(held) || former === number) return own
  const title = normalizeShortDramaEpisodeTitle(own.title, number)
  return { ...carried(own, title), title }
}

/** All sides of a merge with their texts as they read under the title that will stand. The titles stay. */
export function underOneTitle<Sides extends Record<'base' | 'own' | 'now', UnknownRecord>>({ base, own, now }: Sides) {
  const titled = now.title === base.title ? own : now
  const number = extractShortDramaEpisodeNumber(asText(titled.title)) ?? 0
  const countsScenesAnew = !hasScenesOf(asText(titled.content), number)
  const under = (side: UnknownRecord) =>
    side.title === titled.title ? side : carried(side, titled.title, countsScenesAnew)
  return { base: under(base), own: under(own), now: under(now) }
}

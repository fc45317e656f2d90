// 上架感言 and 请假条 stand among the chapters, and tell nothing of the story.
import type { ChapterRecord } from '@shared/chapters/types'
import { unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import { isNamedUnit } from '@shared/text/unit-names'
import { createPeopleReader } from './people-in'
import type { EpisodeAssets } from './types'

type Titled = Pick<ChapterRecord, 'title' | 'outlineItemId'>

/** Whether one of the book's people occurs in a text. While the book has none, nobody can say, and it counts as story. */
export function createStoryReader(cast: EpisodeAssets['characters']): (text: string) => boolean {
  const peopleIn = createPeopleReader(cast)
  return (text) => cast.length === 0 || peopleIn(text).length > 0
}

/**
 * Whether a chapter with this plain text is a notice to the readers: most others bear a number, this one has neither that
 * nor a place in the plan, and none of the book's people occurs in it. In doubt it is story, as 间章 is.
 */
export function createNoticeReader(chapters: readonly Pick<Titled, 'title'>[], cast: EpisodeAssets['characters']) {
  const isNumbered = unitNumbers(chapters).length > chapters.length / 2
  const tellsStory = createStoryReader(cast)
  return ({ title, outlineItemId }: Titled, text: string): boolean =>
    isNumbered && text !== '' && !(outlineItemId || unitNumberOf(title) || isNamedUnit(title)) && !tellsStory(text)
}

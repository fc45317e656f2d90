// Turns an opening that was read with a novel's placeholders into a short drama's.

import { cleanShortDramaOpeningFallback } from '@shared/opening/opening-seed'
import type { OpeningVolume, StoryOpeningResult } from '@shared/opening/types'
import {
  DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
  DEFAULT_SHORT_DRAMA_VOLUME_WORD_TARGET,
} from '@shared/outline/word-targets'
import {
  DEFAULT_VOLUME_TITLE,
  isDefaultSummary,
  isPlaceholderVolumeSummary,
  SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY,
  SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY,
  SHORT_DRAMA_DEFAULT_VOLUME_TITLE,
} from '@shared/stand-ins/outline'
import {
  extractShortDramaEpisodeNumber,
  hasOwnName,
  normalizeShortDramaEpisodeTitle,
} from '@shared/text/episode-titles'
import { normalizeLookupKey } from '@shared/text/unit-titles'

const DRAMA_SETTING = '短剧设定'
const PENDING_OUTLINE = `${SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY}。`

type Titled = readonly { title: string }[]

const isPending = (summary: string) => summary === PENDING_OUTLINE || isDefaultSummary(summary)

/** The new title of the record that a reference named. Of several with one title, the one at `position` is meant. */
function followRenaming(before: Titled, after: Titled, reference: string, position = -1): string {
  const isNamed = (record?: Titled[number]) =>
    record !== undefined && normalizeLookupKey(record.title) === normalizeLookupKey(reference)
  return after[isNamed(before[position]) ? position : before.findIndex(isNamed)]?.title ?? reference
}

function asEpisodeGroup({ title, wordTarget, summary }: OpeningVolume): OpeningVolume {
  return {
    title: title === DEFAULT_VOLUME_TITLE || title === '短篇小节' ? SHORT_DRAMA_DEFAULT_VOLUME_TITLE : title,
    wordTarget:
      cleanShortDramaOpeningFallback(wordTarget, 'volumeWordTarget') || DEFAULT_SHORT_DRAMA_VOLUME_WORD_TARGET,
    summary: isPlaceholderVolumeSummary(summary) ? SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY : summary,
  }
}

/** An episode without a name is known by the number it has. */
function episodeTitle(title: string, position: number, fallback: string): string {
  const own = hasOwnName(title) ? undefined : extractShortDramaEpisodeNumber(title)
  return normalizeShortDramaEpisodeTitle(title, own ?? position, fallback)
}

/** Episodes are numbered by their position, and whatever referred to a renamed record follows it. */
export function normalizeShortDramaOpeningResult(result: StoryOpeningResult): StoryOpeningResult {
  const outlineVolumes = result.outlineVolumes.map(asEpisodeGroup)
  const outlineItems = result.outlineItems.map(({ volumeTitle, title, conflict, summary }, index) => ({
    volumeTitle: followRenaming(result.outlineVolumes, outlineVolumes, volumeTitle),
    title: episodeTitle(title, index + 1, '剧情节点'),
    wordTarget: DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
    conflict: conflict === '待补充核心冲突。' ? '待补充本集可感知推进事件。' : conflict,
    summary: isPending(summary) ? PENDING_OUTLINE : summary,
  }))
  const chapters = result.chapters.map(({ outlineTitle, title, summary }, index) => ({
    outlineTitle: followRenaming(result.outlineItems, outlineItems, outlineTitle, index),
    title: episodeTitle(title, index + 1, '开篇'),
    summary: isPending(summary) ? SHORT_DRAMA_DEFAULT_CHAPTER_SUMMARY : summary,
    wordTarget: DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET,
  }))
  return {
    ...result,
    worldviewEntries: result.worldviewEntries.map(({ type, title, content }) => ({
      type: type === '法则' ? DRAMA_SETTING : type,
      title: title === '世界观设定' ? DRAMA_SETTING : title,
      content,
    })),
    outlineVolumes,
    outlineItems,
    chapters,
    plotThreads: result.plotThreads.map((thread) => ({
      ...thread,
      openedInChapterTitle: followRenaming(result.chapters, chapters, thread.openedInChapterTitle),
    })),
  }
}

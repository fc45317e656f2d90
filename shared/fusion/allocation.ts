// Spreads the blocks of a group over its episodes, beat by beat.
import { fnv1aHex } from '@shared/text/fingerprint'
import { findUnitTitle } from '@shared/text/unit-titles'
import { nowIso, trimmedList } from '@shared/values'
import type { FusionAllocationPlan, FusionEpisodeGroup, FusionSourceSnapshot } from './types'

type AllocatedGroup = Pick<FusionEpisodeGroup, 'startEpisode' | 'endEpisode' | 'macroSources'>

const MAX_BEATS = 8
const NUMBERED_BEAT = /^[0-9]+[.、)）]\s*(.+)$/
/** How a plot card tells what it is for, beside its beats. */
export const LABELLED_LINE = /^(?:【|参与角色：)/
const BRIDGE = '承接前集状态，并为下一素材节点补桥。'

const linesOf = ({ content }: FusionSourceSnapshot) => trimmedList((content ?? '').split('\n'))

const numberedBeat = (line: string) => NUMBERED_BEAT.exec(line)?.[1]?.trim()

/** The numbered lines of a block, else its first line of prose, else its label. */
export function storyBeats(source: FusionSourceSnapshot): string[] {
  const lines = linesOf(source)
  const beats = lines.flatMap((line) => numberedBeat(line) || [])
  if (beats.length > 0) return beats.slice(0, MAX_BEATS)
  return [lines.find((line) => !LABELLED_LINE.test(line)) ?? source.label]
}

/** Every episode that plays one of its beats is told this with it. */
export function besideBeats(source: FusionSourceSnapshot): string[] {
  const beats = storyBeats(source)
  return linesOf(source).filter((line) => !beats.includes(numberedBeat(line) || line))
}

/** Tells one arrangement of a group from another; labels do not count. */
export function allocationFingerprint({ startEpisode, endEpisode, macroSources }: AllocatedGroup): string {
  const sources = macroSources.map(({ id, startUnit, endUnit, sourceChapterStart, sourceChapterEnd, content }) => ({
    id,
    startUnit,
    endUnit,
    sourceChapterStart,
    sourceChapterEnd,
    content,
  }))
  return `allocation-${fnv1aHex(JSON.stringify({ startEpisode, endEpisode, sources }))}`
}

export interface Episodes {
  first: number
  last: number
}

export const lengthOf = ({ first, last }: Episodes) => last - first + 1

/** Few beats reach from the first episode to the last; many share the episodes, so that none is left out. */
export function spreadBeats(beats: number, episodes: Episodes) {
  const length = lengthOf(episodes)
  const placeOf = (beat: number) =>
    beats > length ? Math.floor((beat * length) / beats) : Math.round((beat * (length - 1)) / (beats - 1))
  return Array.from({ length: beats }, (_, beat) => ({ beat, episode: episodes.first + placeOf(beat) }))
}

/**
 * The beats of the source at `position` of `count` that are played `here`, which is a part of the episodes `all` that it
 * covers: one that reaches into the next group goes on there, and does not begin again.
 */
function placeBeats(beats: number, all: Episodes, here: Episodes, position: number, count: number) {
  const spread = beats > 1 ? spreadBeats(beats, all) : []
  const own = spread.filter(({ episode }) => episode >= here.first && episode <= here.last)
  if (own.length > 0) return own
  // A single beat, or one that goes on through all these episodes.
  const beat = Math.max(
    0,
    spread.findLastIndex(({ episode }) => episode < here.first),
  )
  const place = Math.floor(((position + 0.5) * lengthOf(here)) / count)
  return [{ beat, episode: here.first + Math.min(lengthOf(here) - 1, place) }]
}

export function buildFusionGroupAllocationPlan(group: AllocatedGroup): FusionAllocationPlan {
  const { startEpisode, endEpisode, macroSources } = group
  const allocationVersion = allocationFingerprint(group)
  const coverageWarnings: string[] = []
  const buckets = Array.from({ length: endEpisode - startEpisode + 1 }, () => ({
    sources: new Set<FusionSourceSnapshot>(),
    beats: [] as string[],
  }))
  const unplaced: FusionSourceSnapshot[] = []

  macroSources.forEach((source, position) => {
    const all = { first: source.startUnit || startEpisode, last: source.endUnit || endEpisode }
    const here = { first: Math.max(startEpisode, all.first), last: Math.min(endEpisode, all.last) }
    if (lengthOf(here) <= 0) {
      coverageWarnings.push(`素材“${source.label}”的目标范围与本十集组不相交。`)
      unplaced.push(source)
      return
    }
    const beats = storyBeats(source)
    for (const { beat, episode } of placeBeats(beats.length, all, here, position, macroSources.length)) {
      const bucket = buckets[episode - startEpisode]
      bucket?.sources.add(source)
      bucket?.beats.push(beats[beat] ?? '')
    }
  })
  if (unplaced.length > 0) {
    coverageWarnings.push(`${unplaced.length} 张素材卡尚未分配：${unplaced.map(({ label }) => label).join('、')}`)
  }

  return {
    status: coverageWarnings.length > 0 ? 'ready' : 'confirmed',
    allocations: buckets.map(({ sources, beats }, index) => {
      const labels = [...sources].flatMap(({ label }) => label || [])
      return {
        episodeNumber: startEpisode + index,
        sourceIds: [...sources].map(({ id }) => id),
        purpose: labels.length > 0 ? `推进：${labels.join('、')}` : BRIDGE,
        requiredBeats: beats,
        sourceChapterRanges: [...sources].flatMap(({ sourceChapterStart: start, sourceChapterEnd: end }) =>
          start && end ? [{ start, end }] : [],
        ),
        allocationVersion,
      }
    }),
    coverageWarnings,
    updatedAt: nowIso(),
  }
}

/** 第3-5集; an adaptation card says that it covers them. */
export function sourceUnitLabel({ label, startUnit, endUnit, unitLabel, cardId }: FusionSourceSnapshot): string {
  const named = findUnitTitle(label)
  // 第一回交锋 is what a card tells.
  if (named && /[章集]/.test(named.unit)) return named.label.replace(/\s/g, '')
  const range = startUnit === endUnit ? startUnit : `${startUnit}-${endUnit}`
  return `${cardId ? '覆盖' : ''}第${range}${unitLabel}`
}

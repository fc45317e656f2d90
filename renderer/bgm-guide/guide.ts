import { normalizeQuery, searchForm } from '@shared/text/search'
import { EVERYDAY_WORDS } from './data/everyday-words'
import { BGM_GUIDE_GENRES } from './data/genres'
import type { BgmGuideSource } from './data/sources'
import { BGM_GUIDE_SOURCES } from './data/sources'
import { BGM_GUIDE_TRACKS } from './data/tracks'
import type { BgmGuideGenre, BgmGuideItem, BgmGuideResult, BgmGuideSelection } from './types'

export interface BgmGuideFilters {
  stage?: string
  intensity?: number
  style?: string
}

export const BGM_GUIDE_STYLES = [...new Set(BGM_GUIDE_GENRES.flatMap(({ items }) => items.map(({ style }) => style)))]

export const trackOf = ({ trackId }: BgmGuideSelection) => BGM_GUIDE_TRACKS[trackId]

export function getBgmGuideSources({ primary, alternate }: BgmGuideItem): BgmGuideSource[] {
  const ids = new Set([...trackOf(primary).sources, ...trackOf(alternate).sources])
  return [...ids].map((id) => BGM_GUIDE_SOURCES[id])
}

function haystackOf(genre: BgmGuideGenre, item: BgmGuideItem): string {
  const choices = [item.primary, item.alternate].flatMap((choice) => {
    const { name, artist, search, mood, verification } = trackOf(choice)
    return [name, artist, search, mood, verification, choice.version, choice.segment, choice.reason]
  })
  const texts = [
    [genre.name, genre.description],
    [
      item.emotion,
      EVERYDAY_WORDS[item.emotion],
      item.sceneType,
      item.songName,
      item.keywords,
      item.timing,
      item.source,
    ],
    [item.audience, item.stage, item.style, item.avoid, item.soundPlan, item.handoff],
    choices,
    getBgmGuideSources(item).flatMap(({ id, title, note }) => [id, title, note]),
  ]
  return searchForm(texts.flat().join(' '))
}

const SEARCHABLE_ITEMS = BGM_GUIDE_GENRES.flatMap((genre) =>
  genre.items.map((item) => ({ genreName: genre.name, item, haystack: haystackOf(genre, item) })),
)

/** Every word must occur. An empty genre name searches all genres. */
export function searchBgmGuideItems(query: string, genreName = '', filters: BgmGuideFilters = {}): BgmGuideResult[] {
  const words = normalizeQuery(query).split(' ')
  const { stage, intensity, style } = filters
  return SEARCHABLE_ITEMS.filter(
    (entry) =>
      (!genreName || entry.genreName === genreName) &&
      (!stage || entry.item.stage === stage) &&
      (!intensity || entry.item.intensity === intensity) &&
      (!style || entry.item.style === style) &&
      words.every((word) => entry.haystack.includes(word)),
  ).map((entry) => ({ genreName: entry.genreName, item: entry.item }))
}

function formatChoice(label: string, choice: BgmGuideSelection): string {
  const { name, artist, search } = trackOf(choice)
  return [
    `${label}：《${name}》 / ${artist} / ${choice.version}`,
    `搜索词：${search}`,
    `曲段：${choice.segment}`,
    `选择理由：${choice.reason}`,
  ].join('\n')
}

/** The sheet that is handed to whoever cuts the episode. */
export function formatBgmGuideItem(genreName: string, item: BgmGuideItem): string {
  return [
    genreName,
    `${item.emotion}｜${item.sceneType}`,
    `观众情绪：${item.audience}`,
    `阶段：${item.stage}｜强度：${item.intensity}/5｜风格：${item.style}`,
    formatChoice('主选', item.primary),
    formatChoice('备选', item.alternate),
    `画面入点/切点：${item.timing}`,
    `避用：${item.avoid}`,
    `对白/现场声：${item.soundPlan}`,
    `音乐交接：${item.handoff}`,
    ...getBgmGuideSources(item).map(({ id, title, note, url }) =>
      [`依据 ${id}：${title}`, note, url].filter(Boolean).join('\n'),
    ),
  ].join('\n\n')
}

// The documents in which the episodes of a short drama are filed: one for each, and one for every run of up to ten.

import type { EpisodeGroup } from '@shared/reference-library/episode-groups'
import {
  formatPlotGranularityTitle,
  formatUnitRange,
  PLOT_GROUP_SIZES,
  type PlotGranularity,
} from '@shared/reference-library/plot-nodes'
import type { UnknownRecord } from '@shared/values'
import { plotMetadata, summarizeKnowledgeText } from './plot-documents'
import type { KnowledgeDocument, ReferenceWork } from './types'

const EPISODE = '集'

export interface EpisodeSource {
  work: Pick<ReferenceWork, 'id' | 'title' | 'fileName'>
  /** Empty when the documents belong to no project. */
  projectId: string
  /** The first keywords of the documents: how the episodes came into the library. */
  keywords: string[]
  /** The key of a document begins with it. */
  keyHead: string
}

/** What differs from one way into the library to another. The metadata is added to the common one. */
export interface EpisodeText
  extends Pick<KnowledgeDocument, 'id' | 'sourceLabel' | 'content' | 'createdAt' | 'updatedAt'> {
  chapterTitles: string[]
  metadata: UnknownRecord
}

/** 第001集 or 第001-010集. */
export function formatEpisodeRange(start: number, end = start): string {
  return formatUnitRange(start, end, EPISODE)
}

function episodeDocument(
  { work, projectId, keywords, keyHead }: EpisodeSource,
  granularity: PlotGranularity,
  place: { index: number; start: number; end: number; order: number; key: string },
  { chapterTitles, metadata, ...text }: EpisodeText,
): KnowledgeDocument {
  const granularityTitle = formatPlotGranularityTitle(granularity, EPISODE)
  const label = formatEpisodeRange(place.start, place.end)
  const range = { granularity, groupSize: PLOT_GROUP_SIZES[granularity], unitLabel: EPISODE }
  return {
    ...text,
    projectId,
    title: `《${work.title}》｜${granularityTitle}｜${label}`,
    sourceType: 'reference-beat-unit',
    summary: summarizeKnowledgeText(text.content),
    keywords: [...keywords, granularityTitle, label],
    metadata: {
      ...(projectId && { projectId }),
      ...plotMetadata({ ...work, sourceForm: 'screenplay' }, 'short-drama', range),
      contractStatus: 'partial',
      referenceRole: 'beat-pool',
      nodeLabel: label,
      chunkLabel: label,
      nodeIndex: place.index,
      chunkOrder: place.order,
      chapterStart: place.start,
      chapterEnd: place.end,
      chapterTitles,
      ...metadata,
      documentKey: [keyHead, granularity, place.key].join('::'),
    },
  }
}

export function buildEpisodeDocument(source: EpisodeSource, episodeNumber: number, text: EpisodeText) {
  const place = {
    index: episodeNumber - 1,
    start: episodeNumber,
    end: episodeNumber,
    order: episodeNumber * 10,
    key: `episode-${episodeNumber}`,
  }
  const metadata = { episodeNumber, ...text.metadata }
  return episodeDocument(source, 'single', place, { ...text, metadata })
}

/** It sorts right after its last episode. */
export function buildTenEpisodeDocument(
  source: EpisodeSource,
  { index, startEpisode, endEpisode, episodes }: EpisodeGroup<{ episodeNumber: number }>,
  text: EpisodeText,
) {
  const place = {
    index,
    start: startEpisode,
    end: endEpisode,
    order: endEpisode * 10 + 1,
    key: `group-${index + 1}`,
  }
  const metadata = {
    actualGroupSize: episodes.length,
    availableEpisodeNumbers: episodes.map(({ episodeNumber }) => episodeNumber),
    ...text.metadata,
  }
  return episodeDocument(source, 'ten', place, { ...text, metadata })
}

// The plot of a show whose episodes were brought in one by one, filed like the plot nodes of a work taken apart.
import { type EpisodeGroup, formatEpisodeRange } from '@shared/reference-library/episode-groups'
import { formatPlotGranularityTitle, PLOT_GROUP_SIZES } from '@shared/reference-library/plot-nodes'
import { collapseWhitespace } from '@shared/text/plain-text'
import type { UnknownRecord } from '@shared/values'
import type { KnowledgeDocument, ReferenceWork } from './types'

const SUMMARY_LENGTH = 220

export interface EpisodePlotSource {
  work: Pick<ReferenceWork, 'id' | 'title' | 'fileName'>
  /** Empty for none. */
  projectId: string
  /** What the documents are found by, such as 集纲导入. */
  keywords: readonly string[]
  /** What every document of this source says besides. */
  metadata: UnknownRecord
}

type OwnFields = Pick<KnowledgeDocument, 'id' | 'sourceLabel' | 'content' | 'createdAt' | 'updatedAt'> & {
  /** In the order of the episodes. */
  chapterTitles: string[]
  metadata: { documentKey: string } & UnknownRecord
}

function episodeDocument(
  { work, projectId, keywords, metadata }: EpisodePlotSource,
  granularity: 'single' | 'ten',
  [start, end]: readonly [start: number, end: number],
  { chapterTitles, ...fields }: OwnFields,
): KnowledgeDocument {
  const label = formatEpisodeRange(start, end)
  const granularityTitle = formatPlotGranularityTitle(granularity, '集')
  return {
    ...fields,
    projectId,
    title: `《${work.title}》｜${granularityTitle}｜${label}`,
    sourceType: 'reference-beat-unit',
    summary: collapseWhitespace(fields.content).slice(0, SUMMARY_LENGTH),
    keywords: [...keywords, granularityTitle, label],
    metadata: {
      sourceTitle: work.title,
      referenceFileName: work.fileName,
      fileName: work.fileName,
      referenceWorkId: work.id,
      sourceForm: 'screenplay',
      workKind: 'short-drama',
      contractStatus: 'partial',
      referenceRole: 'beat-pool',
      plotOnly: true,
      plotDeconstructionMode: 'chapter-and-ten-blocks',
      deconstructionPass: 'plot-deconstruct',
      plotGranularity: granularity,
      plotGroupSize: PLOT_GROUP_SIZES[granularity],
      unitLabel: '集',
      nodeLabel: label,
      chunkLabel: label,
      chapterStart: start,
      chapterEnd: end,
      chapterTitles,
      ...metadata,
      ...fields.metadata,
    },
  }
}

export function buildSingleEpisodeDocument(
  source: EpisodePlotSource,
  episodeNumber: number,
  fields: OwnFields,
): KnowledgeDocument {
  return episodeDocument(source, 'single', [episodeNumber, episodeNumber], {
    ...fields,
    metadata: { nodeIndex: episodeNumber - 1, chunkOrder: episodeNumber * 10, episodeNumber, ...fields.metadata },
  })
}

/** In the order of a work's documents a block follows its last episode. */
export function buildEpisodeGroupDocument(
  source: EpisodePlotSource,
  { index, startEpisode, endEpisode, episodes }: EpisodeGroup<{ episodeNumber: number }>,
  fields: OwnFields,
): KnowledgeDocument {
  return episodeDocument(source, 'ten', [startEpisode, endEpisode], {
    ...fields,
    metadata: {
      nodeIndex: index,
      chunkOrder: endEpisode * 10 + 1,
      actualGroupSize: episodes.length,
      availableEpisodeNumbers: episodes.map(({ episodeNumber }) => episodeNumber),
      ...fields.metadata,
    },
  })
}

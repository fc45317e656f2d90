// The documents of an imported episode outline: its episodes as they are, and a block for every ten of them.
import type { EpisodeGroup } from '@shared/reference-library/episode-groups'
import type { ImportedEpisodeOutline } from '@shared/reference-library/episode-outline'
import type { PlotGranularity } from '@shared/reference-library/plot-nodes'
import { nowIso } from '@shared/values'
import {
  buildEpisodeDocument,
  buildTenEpisodeDocument,
  type EpisodeSource,
  formatEpisodeRange,
} from './episode-documents'
import type { KnowledgeDocument, ReferenceWork } from './types'

export interface ImportedOutline {
  work: ReferenceWork
  episodes: readonly ImportedEpisodeOutline[]
  importedAt: string
}

/** Whether a work or one of its documents comes from an outline. */
export const isOutlineRecord = ({ metadata }: Pick<ReferenceWork, 'metadata'>) => metadata.episodeOutlineImport === true

/** Without a granularity: whether it is an episode or a block of that work. */
export function isOutlineDocument(document: KnowledgeDocument, workId: string, granularity?: PlotGranularity): boolean {
  const { referenceWorkId, plotGranularity } = document.metadata
  return isOutlineRecord(document) && referenceWorkId === workId && (!granularity || plotGranularity === granularity)
}

const sourceOf = (work: ReferenceWork, projectId: string): EpisodeSource => ({
  work,
  projectId,
  keywords: ['集纲导入'],
  keyHead: `reference-episode-outline::${work.id}`,
})

const markOf = ({ episodes }: ImportedOutline) => ({ episodeOutlineImport: true, chapterCount: episodes.length })

export function buildImportedEpisodeDocuments(outline: ImportedOutline, projectId: string): KnowledgeDocument[] {
  const { work, episodes, importedAt } = outline
  const source = sourceOf(work, projectId)
  return episodes.map(({ episodeNumber, title, content }) =>
    buildEpisodeDocument(source, episodeNumber, {
      id: `knowledge-${work.id}-outline-episode-${episodeNumber}`,
      sourceLabel: work.fileName || work.title,
      content,
      chapterTitles: [title],
      metadata: { ...markOf(outline), losslessImported: true },
      createdAt: importedAt,
      updatedAt: importedAt,
    }),
  )
}

export const outlineBlockId = (workId: string, { index }: Pick<EpisodeGroup<ImportedEpisodeOutline>, 'index'>) =>
  `knowledge-${workId}-outline-ten-${index + 1}`

export function buildImportedTenEpisodeDocument(
  outline: ImportedOutline,
  group: EpisodeGroup<ImportedEpisodeOutline>,
  content: string,
  projectId: string,
): KnowledgeDocument {
  const { work, importedAt } = outline
  return buildTenEpisodeDocument(sourceOf(work, projectId), group, {
    id: outlineBlockId(work.id, group),
    sourceLabel: `${work.fileName || work.title} / ${formatEpisodeRange(group.startEpisode, group.endEpisode)}`,
    content,
    chapterTitles: group.episodes.map(({ title }) => title),
    metadata: { ...markOf(outline), aiGeneratedTenEpisodeBlock: true },
    createdAt: importedAt,
    updatedAt: nowIso(),
  })
}

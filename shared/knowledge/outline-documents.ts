// The documents of an imported episode outline: its episodes as they are, and a block for every ten of them.
import type { EpisodeGroup } from '@shared/reference-library/episode-groups'
import { formatEpisodeRange } from '@shared/reference-library/episode-groups'
import type { ImportedEpisodeOutline } from '@shared/reference-library/episode-outline'
import { nowIso } from '@shared/values'
import { buildEpisodeGroupDocument, buildSingleEpisodeDocument, type EpisodePlotSource } from './episode-documents'
import type { KnowledgeDocument, ReferenceWork } from './types'

export interface ImportedOutline {
  work: ReferenceWork
  episodes: readonly ImportedEpisodeOutline[]
  importedAt: string
}

export const isOutlineRecord = ({ metadata }: Pick<KnowledgeDocument | ReferenceWork, 'metadata'>): boolean =>
  metadata.episodeOutlineImport === true

const sourceOf = ({ work, episodes }: ImportedOutline, projectId: string): EpisodePlotSource => ({
  work,
  projectId,
  keywords: ['集纲导入'],
  metadata: { episodeOutlineImport: true, chapterCount: episodes.length },
})

const keyOf = ({ id }: ReferenceWork, place: string) => `reference-episode-outline::${id}::${place}`

export function buildImportedEpisodeDocuments(outline: ImportedOutline, projectId: string): KnowledgeDocument[] {
  const { work, episodes, importedAt } = outline
  const source = sourceOf(outline, projectId)
  return episodes.map(({ episodeNumber, title, content }) =>
    buildSingleEpisodeDocument(source, episodeNumber, {
      id: `knowledge-${work.id}-outline-episode-${episodeNumber}`,
      sourceLabel: work.fileName || work.title,
      content,
      chapterTitles: [title],
      metadata: { losslessImported: true, documentKey: keyOf(work, `single::episode-${episodeNumber}`) },
      createdAt: importedAt,
      updatedAt: importedAt,
    }),
  )
}

export const tenEpisodeDocumentId = ({ id }: ReferenceWork, { index }: Pick<EpisodeGroup<unknown>, 'index'>) =>
  `knowledge-${id}-outline-ten-${index + 1}`

export function buildImportedTenEpisodeDocument(
  outline: ImportedOutline,
  group: EpisodeGroup<ImportedEpisodeOutline>,
  content: string,
  projectId: string,
): KnowledgeDocument {
  const { work, importedAt } = outline
  return buildEpisodeGroupDocument(sourceOf(outline, projectId), group, {
    id: tenEpisodeDocumentId(work, group),
    sourceLabel: `${work.fileName || work.title} / ${formatEpisodeRange(group.startEpisode, group.endEpisode)}`,
    content,
    chapterTitles: group.episodes.map(({ title }) => title),
    metadata: { aiGeneratedTenEpisodeBlock: true, documentKey: keyOf(work, `ten::group-${group.index + 1}`) },
    createdAt: importedAt,
    updatedAt: nowIso(),
  })
}

// An archive of analysed videos as a work of the reference library: its record and its documents.
import {
  buildEpisodeDocument,
  buildTenEpisodeDocument,
  type EpisodeSource,
  formatEpisodeRange,
} from '@shared/knowledge/episode-documents'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { capPlotSource, PLOT_NODE_SOURCE_TEXT_CHAR_CAP } from '@shared/reference-library/plot-nodes'
import { sha256Hex } from '@shared/text/sha256'
import { cutText } from '@shared/values'
import type { VideoAnalysisEpisode, VideoEpisodeGroup } from './organize'
import type { VideoAnalysisArchive } from './types'

type Archive = Pick<VideoAnalysisArchive, 'archiveId' | 'name'>

const CUT_MARK = '……（本集后文过长，已省略）'
const cutNote = (cap: number) => `本情节块的分析结果过长，已截取前 ${cap} 字；缺失信息请写“分析结果未明确”。`

const marksOf = ({ archiveId }: Archive) => ({ videoAnalysisArchiveId: archiveId, videoAnalysisKnowledge: true })

export function isKnowledgeOfVideoArchive({ metadata }: KnowledgeDocument, archiveId: string): boolean {
  return metadata.videoAnalysisArchiveId === archiveId && metadata.videoAnalysisKnowledge === true
}

/** The same for an archive at every run. */
export function videoArchiveReferenceWorkId(archiveId: string): string {
  return `reference-video-${sha256Hex(archiveId).slice(0, 24)}`
}

export function videoArchiveSourceFileName(name: string): string {
  return `${name}（视频分析）`
}

export function buildVideoArchiveReferenceWork(
  archive: Archive,
  episodeCount: number,
  groupCount: number,
): ReferenceWork {
  return {
    id: videoArchiveReferenceWorkId(archive.archiveId),
    title: archive.name,
    source: '视频分析档案',
    notes: `由视频分析结果自动整理：${episodeCount} 个逐集情节，${groupCount} 个十集情节块。`,
    fileName: videoArchiveSourceFileName(archive.name),
    metadata: {
      sourceForm: 'screenplay',
      workKind: 'short-drama',
      deconstructionMode: 'full-contract',
      contractStatus: 'partial',
      referenceRole: 'beat-pool',
      primaryOutputs: { beatUnits: true, episodeMap: true },
      plotOnly: true,
      ...marksOf(archive),
    },
  }
}

function sourceOf({ archiveId, name }: Archive): EpisodeSource {
  return {
    work: { id: videoArchiveReferenceWorkId(archiveId), title: name, fileName: videoArchiveSourceFileName(name) },
    projectId: '',
    keywords: ['视频分析', '拆情节'],
    keyHead: `video-analysis-knowledge::${archiveId}`,
  }
}

export function buildEpisodeKnowledgeDocument(
  archive: Archive,
  { episodeNumber, jobId, fileName, resultText, createdAt }: VideoAnalysisEpisode,
  now: string,
): KnowledgeDocument {
  const source = sourceOf(archive)
  return buildEpisodeDocument(source, episodeNumber, {
    id: `knowledge-${source.work.id}-episode-${episodeNumber}`,
    sourceLabel: fileName,
    content: resultText,
    createdAt: createdAt || now,
    updatedAt: now,
    chapterTitles: [fileName],
    metadata: { ...marksOf(archive), videoAnalysisJobId: jobId, originalVideoFileName: fileName },
  })
}

export function buildTenEpisodeKnowledgeDocument(
  archive: Archive,
  group: VideoEpisodeGroup,
  block: string,
  now: string,
): KnowledgeDocument {
  const source = sourceOf(archive)
  return buildTenEpisodeDocument(source, group, {
    id: `knowledge-${source.work.id}-ten-group-${group.index + 1}`,
    sourceLabel: `${source.work.fileName} / ${formatEpisodeRange(group.startEpisode, group.endEpisode)}`,
    content: block,
    createdAt: now,
    updatedAt: now,
    chapterTitles: group.episodes.map(({ fileName }) => fileName),
    metadata: { ...marksOf(archive), plotSourceHash: hashPlotSource(group) },
  })
}

/** What the plot block of a group is made from. Where that is too long, each episode is cut, and none is left out. */
export function plotSourceOfVideoGroup({ episodes }: VideoEpisodeGroup, cap = PLOT_NODE_SOURCE_TEXT_CHAR_CAP): string {
  const heads = episodes.map(({ episodeNumber, fileName }) => `【${formatEpisodeRange(episodeNumber)}｜${fileName}】\n`)
  const tell = (most: number) =>
    episodes.map(({ resultText }, at) => heads[at] + cutText(resultText, most, CUT_MARK)).join('\n\n')
  const whole = tell(Number.POSITIVE_INFINITY)
  if (whole.length <= cap || episodes.length === 1) return capPlotSource(whole, cutNote(cap), cap)
  return tell(Math.floor((cap - heads.join('\n\n').length) / episodes.length) - CUT_MARK.length)
}

/** A filed block bears it, so that it is made anew only when its source has changed. */
export const hashPlotSource = (group: VideoEpisodeGroup) => sha256Hex(plotSourceOfVideoGroup(group))

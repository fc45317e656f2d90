// The documents in which the plot of a reference work is filed.

import { formatPlotGranularityTitle } from '@shared/reference-library/plot-nodes'
import type { PlotChapterGroup } from '@shared/reference-library/plot-text'
import { normalizeLookupKey, readUnitTitle } from '@shared/text/unit-titles'
import { asList, asText, nowIso, type UnknownRecord, uniqueId } from '@shared/values'
import type { ReferenceAssetLibrary } from './asset-library'
import type { KnowledgeDocument } from './types'

const SUMMARY_LENGTH = 220
const PASS = 'plot-deconstruct'

export const summarizeKnowledgeText = (text: string) => text.slice(0, SUMMARY_LENGTH)

export interface PlotWork {
  asset: Pick<ReferenceAssetLibrary, 'id' | 'title' | 'fileName' | 'sourceForm'>
  workKind: string
  /** Empty when no project was open, or when it has been deleted since. */
  projectId: string
}

type PlotRange = Pick<PlotChapterGroup, 'granularity' | 'groupSize' | 'unitLabel'>

const nodePlace = ({ index }: PlotChapterGroup) => `node-${index + 1}`

function documentKeyOf({ id, title }: PlotWork['asset'], { granularity }: PlotRange, place: string): string {
  return ['reference-plot-deconstruct', id || title || 'unknown-reference', granularity, place].join('::')
}

/** By this other pages find the plot of a work, whatever it was made from. */
export function plotMetadata(
  { id, title, fileName, sourceForm }: PlotWork['asset'],
  workKind: string,
  { granularity, groupSize, unitLabel }: PlotRange,
): UnknownRecord {
  return {
    sourceTitle: title,
    referenceFileName: fileName,
    fileName,
    referenceWorkId: id,
    sourceForm: sourceForm === 'screenplay' ? 'screenplay' : 'prose',
    workKind,
    plotOnly: true,
    plotDeconstructionMode: 'chapter-and-ten-blocks',
    deconstructionPass: PASS,
    plotGranularity: granularity,
    plotGroupSize: groupSize,
    unitLabel,
  }
}

function plotDocument(
  { asset, workKind, projectId }: PlotWork,
  range: PlotRange,
  place: string,
  fields: Pick<KnowledgeDocument, 'title' | 'sourceType' | 'content' | 'keywords'> & { metadata: UnknownRecord },
): KnowledgeDocument {
  const { title, fileName } = asset
  const now = nowIso()
  return {
    ...fields,
    id: uniqueId('knowledge'),
    projectId,
    sourceLabel: fileName || title,
    summary: summarizeKnowledgeText(fields.content),
    metadata: {
      projectId,
      ...plotMetadata(asset, workKind, range),
      ...fields.metadata,
      documentKey: documentKeyOf(asset, range, place),
    },
    createdAt: now,
    updatedAt: now,
  }
}

export function buildPlotNodeDocument(work: PlotWork, group: PlotChapterGroup, content: string): KnowledgeDocument {
  const { index, label, granularity, unitLabel, startChapter, endChapter, chapterTitles } = group
  const granularityTitle = formatPlotGranularityTitle(granularity, unitLabel)
  return plotDocument(work, group, nodePlace(group), {
    title: `《${work.asset.title}》｜${granularityTitle}｜${label}`,
    sourceType: 'reference-beat-unit',
    content,
    keywords: ['拆情节', granularityTitle, label],
    metadata: {
      nodeLabel: label,
      chunkLabel: label,
      nodeIndex: index,
      chunkOrder: index,
      chapterStart: startChapter,
      chapterEnd: endChapter,
      chapterTitles,
    },
  })
}

/** 第001章：夜航 and 第一章 are one chapter. Two names are two chapters. */
function isSameTitle(one: string, other: string): boolean {
  if (normalizeLookupKey(one) === normalizeLookupKey(other)) return true
  const [a, b] = [readUnitTitle(one), readUnitTitle(other)]
  if (!a || !b || a.number !== b.number || a.last !== b.last) return false
  // Some were stored as 第1章：第1章 夜航.
  const [name, otherName] = [a, b].map((title) => normalizeLookupKey(readUnitTitle(title.name)?.name ?? title.name))
  return !name || !otherName || name === otherName
}

function areSameTitles(stored: unknown, titles: readonly string[]): boolean {
  const held = asList(stored)
  return held.length === titles.length && titles.every((title, at) => isSameTitle(title, asText(held[at])))
}

/** The document of these very chapters. It was paid for, also where a title is written otherwise by now. */
export function findPlotNodeDocument(
  documents: readonly KnowledgeDocument[],
  asset: PlotWork['asset'],
  group: PlotChapterGroup,
): KnowledgeDocument | undefined {
  const key = documentKeyOf(asset, group, nodePlace(group))
  return documents.find(
    ({ metadata }) => metadata.documentKey === key && areSameTitles(metadata.chapterTitles, group.chapterTitles),
  )
}

/** Lists the nodes of one granularity in reading order. */
export function buildPlotIndexDocument(
  work: PlotWork,
  range: PlotRange,
  nodes: readonly { label: string; content: string }[],
): KnowledgeDocument {
  const granularityTitle = formatPlotGranularityTitle(range.granularity, range.unitLabel)
  return plotDocument(work, range, 'index', {
    title: `《${work.asset.title}》｜${granularityTitle}索引`,
    sourceType: 'reference-summary',
    content: nodes.map(({ label, content }, index) => `${index + 1}. ${label}\n${content}`).join('\n\n'),
    keywords: ['拆情节', granularityTitle, '情节索引'],
    metadata: { plotIndex: true, nodeCount: nodes.length },
  })
}

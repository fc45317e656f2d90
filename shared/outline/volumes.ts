import type { ProjectKind } from '@shared/projects/types'
import { formatChineseNumber } from '@shared/text/unit-numbers'
import { asText, recordList, scalarText, storedId, trimmedText, uniqueId } from '@shared/values'
import {
  DEFAULT_VOLUME_SUMMARY,
  DEFAULT_VOLUME_TITLE,
  SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY,
  SHORT_DRAMA_DEFAULT_VOLUME_TITLE,
} from '../stand-ins/outline'
import type { OutlineVolume } from './types'
import { DEFAULT_VOLUME_WORD_TARGET } from './word-targets'
import {
  containsOnlyDefaultWorkflowDocuments,
  createDefaultWorkflowDocuments,
  normalizeWorkflowDocuments,
} from './workflow-documents'

/** An outline item or a chapter. */
export interface InVolume {
  volumeId: string
}

export interface VolumeCollections<Item extends InVolume = InVolume, Chapter extends InVolume = InVolume> {
  outlineVolumes: OutlineVolume[]
  outlineItems: Item[]
  chapters: Chapter[]
}

// Only older versions made ids of this form, so a group that the author adds today is never taken for one.
const LEGACY_GENERATED_VOLUME_ID = /^volume-\d+$/

export function createOutlineVolume(overrides: Partial<OutlineVolume> = {}): OutlineVolume {
  return {
    id: overrides.id ?? uniqueId('volume'),
    title: trimmedText(overrides.title) || DEFAULT_VOLUME_TITLE,
    wordTarget: trimmedText(overrides.wordTarget) || DEFAULT_VOLUME_WORD_TARGET,
    summary: trimmedText(overrides.summary) || DEFAULT_VOLUME_SUMMARY,
    workflowDocuments: overrides.workflowDocuments ?? createDefaultWorkflowDocuments(),
  }
}

/** Stored volumes in their shape, before the rules of a project kind. */
export function readOutlineVolumes(value: unknown): OutlineVolume[] {
  return recordList(value).map((volume) => ({
    ...volume,
    id: storedId(volume.id, 'volume'),
    title: asText(volume.title),
    wordTarget: scalarText(volume.wordTarget),
    summary: asText(volume.summary),
    workflowDocuments: normalizeWorkflowDocuments(volume.workflowDocuments),
  }))
}

const UNNAMED_VOLUME = /^未命名分[卷组] \d+$/
/** Made for chapters and outline items whose volume is not here. Its name is nobody's. */
export const isUnnamedVolume = (title: string): boolean => UNNAMED_VOLUME.test(title)

/** Guarantees at least one volume, and that every item and chapter sits in one that exists. */
export function ensureVolumeCollections<Item extends InVolume, Chapter extends InVolume>({
  outlineVolumes = [],
  outlineItems = [],
  chapters = [],
}: Partial<VolumeCollections<Item, Chapter>>): VolumeCollections<Item, Chapter> {
  const named = [...new Set([...outlineItems, ...chapters].map((entry) => entry.volumeId))].filter(Boolean)
  const first = outlineVolumes[0] ?? createOutlineVolume({ id: named[0] })
  const volumes = [first, ...outlineVolumes.slice(1)]
  for (const id of named) {
    if (volumes.some((volume) => volume.id === id)) continue
    volumes.push(createOutlineVolume({ id, title: `未命名分卷 ${volumes.length + 1}` }))
  }
  const placed = <T extends InVolume>(entry: T): T => (entry.volumeId ? entry : { ...entry, volumeId: first.id })
  return { outlineVolumes: volumes, outlineItems: outlineItems.map(placed), chapters: chapters.map(placed) }
}

/** 第一卷：初遇 in the formal mode, else 卷一：初遇. `position` counts from 0. */
export function formatVolumeLabel(
  volume: Pick<OutlineVolume, 'title'>,
  position: number,
  mode: 'formal' | 'compact' = 'formal',
  kind: ProjectKind = 'novel',
): string {
  const numeral = formatChineseNumber(position + 1)
  const unit = kind === 'short-drama' ? '组' : '卷'
  const prefix = mode === 'formal' ? `第${numeral}${unit}` : `${unit}${numeral}`
  const title = volume.title.trim()
  if (!title) return `${prefix}：未命名分${unit}`
  if (/^[上中下]卷(?!\p{L})/u.test(title)) return title
  // A title that already opens with the label would show it twice.
  const number = `(?:${numeral}|${position + 1})`
  // 第一组织 is a name.
  const isSetOff = kind === 'short-drama' ? '(?![\\p{L}\\p{N}])' : '(?![宗零〇一二三四五六七八九十百千\\d])'
  const ownLabel = new RegExp(`^(?:第${number}${unit}|${unit}${number})${isSetOff}[：:·、\\s]*`, 'u')
  const name = title.replace(ownLabel, '')
  return name ? `${prefix}：${name}` : prefix
}

/** The empty groups that an older version generated beside the one a short drama really uses. */
export function findLegacyGeneratedEmptyVolumeIds(project: VolumeCollections & { projectKind: ProjectKind }): string[] {
  if (project.projectKind !== 'short-drama' || project.outlineVolumes.length < 2) return []
  const referenced = new Set([...project.outlineItems, ...project.chapters].map((entry) => entry.volumeId))
  if (!project.outlineVolumes.some((volume) => referenced.has(volume.id))) return []
  return project.outlineVolumes
    .filter(
      (volume) =>
        !referenced.has(volume.id) &&
        LEGACY_GENERATED_VOLUME_ID.test(volume.id) &&
        volume.title.trim() === SHORT_DRAMA_DEFAULT_VOLUME_TITLE &&
        volume.summary.trim() === SHORT_DRAMA_DEFAULT_VOLUME_SUMMARY &&
        containsOnlyDefaultWorkflowDocuments(volume.workflowDocuments),
    )
    .map((volume) => volume.id)
}

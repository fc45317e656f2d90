import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { normalizeOutlineWordTarget } from '@shared/outline/word-targets'
import type { ProjectKind } from '@shared/projects/types'
import { normalizeSummaryForProject, resolveFallbackChapterSummary } from '@shared/stand-ins/outline'
import { ensureEditorHtmlContent } from '@shared/text/editor-html'
import { humanizedTitle } from '@shared/text/title-marks'
import { asRecord, asText, idText, nowIso, scalarText, storedId, withUnknownMembers } from '@shared/values'
import type { ChapterRecord, ChapterVersionRecord } from './types'

/** A stored chapter in its shape, before the rules of a project kind. Unknown members pass. */
export function readChapter(value: unknown): ChapterRecord {
  const chapter = asRecord(value)
  return withUnknownMembers(chapter, {
    id: storedId(chapter.id, 'chapter'),
    volumeId: idText(chapter.volumeId),
    outlineItemId: idText(chapter.outlineItemId),
    title: asText(chapter.title),
    summary: asText(chapter.summary),
    status: asText(chapter.status) || 'draft',
    wordTarget: scalarText(chapter.wordTarget),
    content: asText(chapter.content),
    humanizedContent: asText(chapter.humanizedContent),
    assetAssociationOverrides: normalizeChapterAssetAssociationOverrides(chapter.assetAssociationOverrides),
  })
}

export function readChapterVersion(value: unknown): ChapterVersionRecord {
  const version = asRecord(value)
  return withUnknownMembers(version, {
    id: storedId(version.id, 'chapter-version'),
    chapterId: idText(version.chapterId),
    title: asText(version.title),
    summary: asText(version.summary),
    status: asText(version.status) || 'draft',
    wordTarget: scalarText(version.wordTarget),
    content: asText(version.content),
    createdAt: asText(version.createdAt) || nowIso(),
  })
}

/** Gives a chapter or version the summary and word target that its project kind allows. */
export function fitToProjectKind<T extends { summary: string; wordTarget: string }>(record: T, kind: ProjectKind): T {
  const summary = normalizeSummaryForProject(record.summary || resolveFallbackChapterSummary(kind), kind)
  const wordTarget = normalizeOutlineWordTarget(record.wordTarget, kind)
  return summary === record.summary && wordTarget === record.wordTarget ? record : { ...record, summary, wordTarget }
}

export function normalizeChapterDraft(chapter: unknown, kind: ProjectKind = 'novel'): ChapterRecord {
  return fitToProjectKind(readChapter(chapter), kind)
}

export function normalizeChapterVersion(version: unknown, kind: ProjectKind = 'novel'): ChapterVersionRecord {
  return fitToProjectKind(readChapterVersion(version), kind)
}

/** The first chapter of a new project. */
export function buildStarterChapter(volumeId: string, kind: ProjectKind = 'novel'): ChapterRecord {
  return normalizeChapterDraft({ volumeId, title: kind === 'short-drama' ? '第1集：开篇' : '第1章：开篇' }, kind)
}

/** The chapter's present state as a new version. Its body must be loaded. */
export function createChapterVersion(
  chapter: Omit<ChapterVersionRecord, 'chapterId' | 'createdAt'>,
): ChapterVersionRecord {
  const { id: chapterId, title, summary, summarySource, status, wordTarget, content, isHumanized = false } = chapter
  const version = { chapterId, title, summary, status, wordTarget, content, isHumanized }
  return readChapterVersion({ ...version, ...(summarySource && { summarySource }) })
}

/** The chapter with its de-AI text in the place of the manuscript, under the title that says so. */
export const asHumanized = <T extends Pick<ChapterRecord, 'title' | 'content' | 'humanizedContent'>>(
  chapter: T,
): T => ({
  ...chapter,
  title: humanizedTitle(chapter.title),
  content: ensureEditorHtmlContent(chapter.humanizedContent),
  isHumanized: true,
})

export const createHumanizedVersion = (chapter: ChapterRecord): ChapterVersionRecord =>
  createChapterVersion(asHumanized(chapter))

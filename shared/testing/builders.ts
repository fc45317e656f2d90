// Small complete records for tests: name only the members that a test is about.
import { normalizeChapterDraft, normalizeChapterVersion } from '@shared/chapters/normalize'
import type { ChapterParallelDocument, ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import { normalizeCharacter } from '@shared/characters/normalize'
import type { CharacterRecord } from '@shared/characters/types'
import { normalizeKnowledgeDocuments } from '@shared/knowledge/documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { normalizeOutlineItems } from '@shared/outline/items'
import type { OutlineItem, OutlineVolume } from '@shared/outline/types'
import { createOutlineVolume } from '@shared/outline/volumes'
import { normalizeProjectRecord, normalizeProjectSummary } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeChapterParallelDocument } from '@shared/storyboard/parallel-documents'
import { recordList } from '@shared/values'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'

/**
 * Keeps the member names but frees their values, so that a test may pass incomplete records for
 * the normalizers to fill in.
 */
type Members<T> = Partial<Record<keyof T, unknown>>

/**
 * The members go in before both normalizers, so a test's values are normalized like stored ones.
 */
export function aProject(members: Partial<ProjectRecord> = {}): ProjectRecord {
  return normalizeProjectSummary(normalizeProjectRecord({ id: 'p1', title: '雾港来信', genre: '悬疑', ...members }))
}

/**
 * The id v1 is the volume that the default outline item and chapter point to.
 */
export function aVolume(members: Partial<OutlineVolume> = {}): OutlineVolume {
  return createOutlineVolume({ id: 'v1', ...members })
}

export function anOutlineItem(members: Partial<OutlineItem> = {}): OutlineItem {
  const [item] = normalizeOutlineItems([{ id: 'o1', volumeId: 'v1', title: '第1章：开篇', wordTarget: '3000' }])
  // Here the members are laid over the finished record, so they stay exactly as the test gave
  // them, even where the normalizer would have changed them.
  return { ...item!, ...members }
}

export function aChapter(members: Partial<ChapterRecord> = {}): ChapterRecord {
  // As with the outline item, the members come after normalizing and aren't adjusted.
  return { ...normalizeChapterDraft({ id: 'c1', volumeId: 'v1', title: '第1章：开篇' }), ...members }
}

/**
 * Unlike those of aChapter, these members pass through the normalizer. The chapter id matches that
 * builder's default.
 */
export function aVersion(members: Partial<ChapterVersionRecord> = {}): ChapterVersionRecord {
  return normalizeChapterVersion({ chapterId: 'c1', title: '第1章：开篇', content: '<p>旧稿</p>', ...members })
}

export function aParallelDocument(members: Partial<ChapterParallelDocument> = {}): ChapterParallelDocument {
  return normalizeChapterParallelDocument({ chapterId: 'c1', skillId: 'shot-list', content: '<p>分镜</p>', ...members })
}

export function aCharacter(members: Partial<CharacterRecord> = {}): CharacterRecord {
  return normalizeCharacter({ name: '林晚', ...members })
}

export function aKnowledgeDocument(members: Partial<KnowledgeDocument> = {}): KnowledgeDocument {
  // The normalizer works on lists, so the record goes in as a list of one. The assertion only
  // quiets the type checker: were the list to come back empty, the caller would get undefined.
  return normalizeKnowledgeDocuments([{ id: 'k1', projectId: 'p1', sourceType: 'canon-fact', ...members }])[0]!
}

/** Its lists may hold incomplete records; they are completed. */
export function aWorkspace(members: Members<ProjectWorkspace> = {}): ProjectWorkspace {
  // A given list of volumes replaces the default volume; it isn't added to it.
  return normalizeWorkspace({ outlineVolumes: [aVolume()], ...members })
}

/** One project `p1` with the given collections, unless `members` says otherwise. */
export function aPayload(
  workspace: Members<ProjectWorkspace> = {},
  members: Members<WorkspacePayload> = {},
): WorkspacePayload {
  // Every project that a test lists gets a default workspace under its id.
  const others = recordList(members.projects).map(({ id }) => [id, aWorkspace()])
  // p1 is written last, so the given collections win even when p1 is among the listed projects.
  // With p1 and p2 listed, p2 has the default workspace and p1 the one from the test.
  const workspaces = { ...Object.fromEntries(others), p1: aWorkspace(workspace) }
  // Members replace whole entries: their projects take the place of the single default one, and
  // their workspaces would discard the map built above, p1 included.
  return normalizeWorkspacePayload({ projects: [aProject()], workspaces, ...members })
}

// All knowledge documents as one list, with those that repeat or contradict each other.
import { withoutWhitespace } from '@shared/text/plain-text'
import { cachedFor, groupBy } from '@shared/values'
import { compareKnowledgeDocuments, type KnowledgeDocumentView, viewKnowledgeDocument } from './document-view'
import type { KnowledgeDocument } from './types'

export interface KnowledgeDuplicateGroup {
  /**
   * Made from the group's place in this one computation, so it can change with the documents.
   */
  id: string
  title: string
  sourceTypeLabel: string
  sourceScopeLabel: string
  /** The newest one. */
  keepDocumentId: string
  removeDocumentIds: string[]
  /** Newest first. */
  documents: KnowledgeDocumentView[]
}

export interface KnowledgeConflictGroup {
  id: string
  title: string
  reason: string
  /** Newest first. */
  documents: KnowledgeDocumentView[]
}

export interface KnowledgeCenterState {
  /** Newest first. */
  documents: KnowledgeDocumentView[]
  duplicateGroups: KnowledgeDuplicateGroup[]
  conflictGroups: KnowledgeConflictGroup[]
  stats: {
    totalDocuments: number
    projectDocuments: number
    referenceDocuments: number
    duplicateGroups: number
    /**
     * Counts only those to remove: groups of three and two documents give 3.
     */
    duplicateDocuments: number
    conflictGroups: number
    /**
     * Counts all members, the newest included: groups of three and two documents give 5.
     */
    conflictDocuments: number
  }
}

/**
 * Longer texts that agree up to here count as equal in the duplicate key.
 */
const DUPLICATE_TEXT_LENGTH = 320

/** Equal for texts that differ only in case, width and white space. */
export function comparableText(text: string): string {
  // NFKC turns full-width letters into plain ones, so "ＡＩ 设定" and "ai设定" both become "ai设定".
  return withoutWhitespace(text.normalize('NFKC')).toLowerCase()
}

const hasContent = (key: string) => key.replaceAll(':', '').trim() !== ''

/**
 * Documents repeat each other when title, type, start of the text and keywords all agree. Keywords
 * are sorted, so their order does not matter. The project is not part of the key, so documents of
 * two projects can share a group.
 */
const duplicateKeyOf = cachedFor((document: KnowledgeDocument) => {
  const text = comparableText(document.summary) || comparableText(document.content)
  return [
    comparableText(document.title) || comparableText(document.sourceLabel),
    document.sourceType,
    text.slice(0, DUPLICATE_TEXT_LENGTH),
    document.keywords.map(comparableText).filter(Boolean).sort().join('|'),
  ].join('::')
})

const bodyKeyOf = cachedFor(({ content }: KnowledgeDocument) => comparableText(content))

/** Documents of one name contradict each other only within their project. */
const conflictKeyOf = cachedFor(({ projectId, title }: KnowledgeDocument) => {
  // Without a title the key stays empty, and groupsOf drops that group; otherwise all untitled
  // documents would seem to share a name.
  const name = comparableText(title)
  return name && `${projectId}::${name}`
})

/**
 * Views must come in newest first, because the order within a group later decides which document
 * is kept.
 */
function groupsOf(
  views: readonly KnowledgeDocumentView[],
  keyOf: (document: KnowledgeDocument) => string,
): KnowledgeDocumentView[][] {
  return [...groupBy(views, ({ document }) => keyOf(document))]
    .filter(([key, members]) => members.length > 1 && hasContent(key))
    .map(([, members]) => members)
}

/**
 * Copies with the same body are no contradiction: bodies A, A and B count as 2, while A and A
 * count as 1 and make no conflict.
 */
const bodyCount = (members: readonly KnowledgeDocumentView[]) =>
  new Set(members.map(({ document }) => bodyKeyOf(document))).size

/** Numbers the groups as they come and answers them largest first. */
function numbered(prefix: string, groups: readonly KnowledgeDocumentView[][]) {
  // Numbers are given before sorting, so groups of 2, 5 and 3 members come out as 2, 3, 1.
  return groups
    .map((members, index) => ({ id: `${prefix}-${index + 1}`, members }))
    .sort((a, b) => b.members.length - a.members.length)
}

export function buildKnowledgeCenterState(documents: readonly KnowledgeDocument[]): KnowledgeCenterState {
  const views = documents.toSorted(compareKnowledgeDocuments).map(viewKnowledgeDocument)
  const ofProjects = views.filter(({ sourceScope }) => sourceScope === 'project')
  const duplicates = numbered('duplicate', groupsOf(views, duplicateKeyOf))
  const conflicts = numbered(
    'conflict',
    groupsOf(ofProjects, conflictKeyOf).filter((members) => bodyCount(members) > 1),
  )

  // Views come from a cache and are shared between calls, so group ids go onto copies, looked up
  // here by the original view.
  const marked = new Map<KnowledgeDocumentView, KnowledgeDocumentView>()
  const mark = (groups: typeof duplicates, field: 'duplicateGroupId' | 'conflictGroupId') => {
    for (const { id, members } of groups) {
      // Starts from an earlier copy if there is one, so a document in both kinds of group keeps
      // both ids.
      for (const view of members) marked.set(view, { ...(marked.get(view) ?? view), [field]: id })
    }
  }
  mark(duplicates, 'duplicateGroupId')
  mark(conflicts, 'conflictGroupId')
  // Call it only after both marks are set, and with the original views, since the lookup goes by
  // object identity.
  const withGroups = (view: KnowledgeDocumentView) => marked.get(view) ?? view

  const duplicateGroups = duplicates.map(({ id, members }): KnowledgeDuplicateGroup => {
    // With members A, B, C, newest first, A is kept and B and C are listed for removal.
    const [kept, ...others] = members.map(withGroups)
    return {
      id,
      title: kept?.document.title || '未命名知识',
      sourceTypeLabel: kept?.sourceTypeLabel || '未知来源',
      sourceScopeLabel: kept?.sourceScopeLabel || '知识文档',
      keepDocumentId: kept?.document.id ?? '',
      removeDocumentIds: others.map(({ document }) => document.id),
      documents: members.map(withGroups),
    }
  })
  const conflictGroups = conflicts.map(
    ({ id, members }): KnowledgeConflictGroup => ({
      id,
      title: members[0]?.document.title || '未命名知识',
      reason: `同名项目知识出现 ${bodyCount(members)} 个不同版本，建议核对最新结论与旧记录是否存在冲突。`,
      documents: members.map(withGroups),
    }),
  )
  return {
    documents: views.map(withGroups),
    duplicateGroups,
    conflictGroups,
    stats: {
      totalDocuments: views.length,
      projectDocuments: ofProjects.length,
      referenceDocuments: views.length - ofProjects.length,
      duplicateGroups: duplicateGroups.length,
      duplicateDocuments: duplicateGroups.reduce((sum, { removeDocumentIds }) => sum + removeDocumentIds.length, 0),
      conflictGroups: conflictGroups.length,
      conflictDocuments: conflictGroups.reduce((sum, { documents }) => sum + documents.length, 0),
    },
  }
}

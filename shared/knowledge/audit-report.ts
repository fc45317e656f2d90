/*
 * Turns the finished text of an audit into a knowledge document and recognizes such documents
 * later. The builder and the check share one pair of source type and label, so changing that pair
 * leaves documents already stored unrecognized.
 */
import type { ProjectRecord } from '@shared/projects/types'
import { unitWordsOf } from '@shared/text/unit-words'
import { nowIso, trimmedList, uniqueId } from '@shared/values'
import type { KnowledgeDocument } from './types'

/**
 * Project constraints bear the same source type, so only the label tells the two apart.
 */
const AUDIT_MARK = { sourceType: 'canon-fact', sourceLabel: 'story-deep-audit' } as const
const SUMMARY_LENGTH = 220

/** A report is worded after the place where it was asked for. */
const WORDINGS = {
  panel: { heading: '一致性审计报告·', keywords: ['一致性审计', '伏笔健康度', '节奏评估'] },
  assistant: { heading: '一致性审计报告 · ', keywords: ['一致性审计', '设定冲突', '角色审计'] },
}

interface FinishedAudit {
  askedIn: keyof typeof WORDINGS
  /** As it was when the audit began; so is the count. */
  project: Pick<ProjectRecord, 'id' | 'genre' | 'projectKind'>
  chapterCount: number
  report: string
}

export function buildAuditReportDocument({ askedIn, project, chapterCount, report }: FinishedAudit): KnowledgeDocument {
  const { heading, keywords } = WORDINGS[askedIn]
  // Trimmed before the summary is cut, so that leading blank lines do not use up its 220
  // characters.
  const content = report.trim()
  // Read once, so that all three times of the document agree.
  const now = nowIso()
  return {
    ...AUDIT_MARK,
    id: uniqueId('knowledge-story-audit'),
    projectId: project.id,
    title: `${heading}第 ${chapterCount} ${unitWordsOf(project.projectKind).counter}节点`,
    content,
    summary: content.slice(0, SUMMARY_LENGTH),
    keywords: trimmedList([...keywords, project.genre]),
    metadata: { projectId: project.id, auditTargetChapterIndex: chapterCount, generatedAt: now },
    createdAt: now,
    updatedAt: now,
  }
}

export function isAuditReport({ sourceType, sourceLabel }: KnowledgeDocument): boolean {
  return sourceType === AUDIT_MARK.sourceType && sourceLabel === AUDIT_MARK.sourceLabel
}

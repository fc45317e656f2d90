// Which knowledge documents a task gets to see, decided by the words and people that they share with it.

import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { type AiTaskKind, DRAFT_TASKS, SCRIPT_SPLIT_TASKS } from '@shared/ai/task-kinds'
import type { AiTaskContext, AiTaskPayload, KnowledgeContext, RetrievedKnowledgeItem } from '@shared/ai/types'
import { isTicked } from '@shared/assistant/context-modules'
import { normalizeSearchValue } from '@shared/episodes/name-index'
import { namesOfPeopleIn } from '@shared/episodes/people-in'
import type { NamedAsset } from '@shared/episodes/types'
import { CONSTRAINT_MARK, isProjectConstraint } from '@shared/knowledge/constraints'
import { isProjectKnowledgeSource } from '@shared/knowledge/documents'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument, KnowledgeLibrary, KnowledgeSourceType } from '@shared/knowledge/types'
import { resolveStoryboardSoftCheckPhase } from '@shared/storyboard/soft-check-report'
import { unknownNamesIn, wordsOf } from '@shared/text/words'
import { asText, scalarTextList, trimmedList, trimmedText, uniqueBy } from '@shared/values'
import { buildSelectedReferenceKnowledge } from './references'
import { buildKnowledgeSnippet, MAX_ITEM_KEYWORDS } from './snippet'

/** The kinds whose prompts have a place for the knowledge block: a run lists all that is retrieved as used. */
export const KNOWLEDGE_RETRIEVAL_TASKS: ReadonlySet<AiTaskKind> = new Set([
  ...DRAFT_TASKS,
  ...SCRIPT_SPLIT_TASKS,
  'outline-item',
  'outline-batch',
  'outline-chain',
  'outline-enhance',
  'inspiration-pack',
  'workflow-documents',
  'story-opening',
  'story-opening-stage',
  'story-opening-finalize',
  'short-drama-opening',
  'short-drama-opening-stage',
  'short-drama-opening-finalize',
  'spiral-seed',
  'spiral-expand',
  'spiral-validate',
  'chapter-repair',
  'chapter-assistant',
  'assistant-action-proposal',
  'global-assistant',
  'short-drama-audit',
  'short-drama-repair',
  'short-drama-review-story',
] as const)

const QUERY_FIELDS = [
  'userPrompt',
  'quickAction',
  'projectTitle',
  'projectGenre',
  'chapterVolumeTitle',
  'chapterVolumeSummary',
  'chapterTitle',
  'chapterSummary',
  'selectedText',
  'sceneFocus',
] as const
const QUERY_CONTENT_LENGTH = 1200

const BASE_SCORES: Partial<Record<KnowledgeSourceType, number>> = {
  'canon-fact': 3.4,
  'chapter-summary': 2.8,
  'workflow-document': 2.4,
}
const SCORE_THRESHOLD = 2
const SHORTLIST = { project: 3, other: 2, total: 5 }
const MAX_PROJECT_ITEMS = 4

function buildKnowledgeQuery(context: AiTaskContext): string {
  const opening = asText(context.chapterContent).slice(0, QUERY_CONTENT_LENGTH)
  return scalarTextList([...QUERY_FIELDS.map((field) => context[field]), opening]).join('\n')
}

function scoreDocument(document: KnowledgeDocument, tokens: readonly string[]): number {
  const keywords = trimmedList(document.keywords).map(normalizeSearchValue)
  const title = normalizeSearchValue(document.title)
  const label = normalizeSearchValue(document.sourceLabel)
  const summary = normalizeSearchValue(document.summary)
  const whole = [title, label, summary, normalizeSearchValue(document.content)].join('\n')
  let score = BASE_SCORES[document.sourceType] ?? 1
  for (const token of tokens) {
    if (keywords.includes(token)) score += 4
    else if (keywords.some((keyword) => keyword.includes(token) || token.includes(keyword))) score += 2.5
    if (title.includes(token)) score += 2
    if (label.includes(token)) score += 1.5
    if (summary.includes(token)) score += 1.2
    if (whole.includes(token)) score += 0.6
  }
  return score
}

/** The shortlist keeps room for documents that are not the project's own memory. */
function selectBest(scored: Array<{ document: KnowledgeDocument; score: number }>): KnowledgeDocument[] {
  const ranked = scored.filter(({ score }) => score > SCORE_THRESHOLD).sort((a, b) => b.score - a.score)
  const project = ranked.filter(({ document }) => isProjectKnowledgeSource(document.sourceType))
  const other = ranked.filter(({ document }) => !isProjectKnowledgeSource(document.sourceType))
  const leading = [...project.slice(0, SHORTLIST.project), ...other.slice(0, SHORTLIST.other)]
  return uniqueBy([...leading, ...ranked], ({ document }) => document.id)
    .slice(0, SHORTLIST.total)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_PROJECT_ITEMS)
    .map(({ document }) => document)
}

const toItem = (document: KnowledgeDocument): RetrievedKnowledgeItem => ({
  documentId: document.id,
  title: document.title,
  sourceType: document.sourceType,
  sourceLabel: document.sourceLabel,
  snippet: buildKnowledgeSnippet(document),
  keywords: trimmedList(document.keywords, { maxItems: MAX_ITEM_KEYWORDS }),
})

/** All in one item, so that none of them takes the place of what the task speaks of. */
function constraintItem(constraints: readonly KnowledgeDocument[]): RetrievedKnowledgeItem[] {
  const snippet = formatProjectConstraints(constraints, 'first-draft')
  const keywords = trimmedList(
    constraints.map(({ title }) => title),
    { maxItems: MAX_ITEM_KEYWORDS },
  )
  return snippet
    ? [{ ...CONSTRAINT_MARK, documentId: 'project-constraints', title: '项目约束', snippet, keywords }]
    : []
}

/**
 * `readLibrary` gives the documents of all projects, or nothing while there is no workspace, and `readCast` the people of
 * one.
 */
export function createKnowledgeRetrieval(
  readLibrary: () => KnowledgeLibrary | undefined,
  readCast: (projectId: string) => readonly NamedAsset[] = () => [],
) {
  function rankProjectDocuments(context: AiTaskContext, documents: readonly KnowledgeDocument[], projectId: string) {
    const query = documents.length > 0 ? normalizeSearchValue(buildKnowledgeQuery(context)) : ''
    if (!query) return []
    // Hardly any name is a word. Somebody without a card may be a keyword.
    const names = namesOfPeopleIn(query, readCast(projectId))
    const keywords = documents
      .flatMap((document) => trimmedList(document.keywords).map(normalizeSearchValue))
      .filter((keyword) => keyword.length > 1 && query.includes(keyword))
    const tokens = [...new Set([...names, ...keywords, ...wordsOf(query), ...unknownNamesIn(query)])]
    if (tokens.length === 0) return []
    return selectBest(documents.map((document) => ({ document, score: scoreDocument(document, tokens) })))
  }

  return function retrieveKnowledgeContext({ task, context }: AiTaskPayload): KnowledgeContext {
    // A soft check is shown the storyboard and its source alone.
    const isShown = KNOWLEDGE_RETRIEVAL_TASKS.has(task) && !resolveStoryboardSoftCheckPhase(context)
    const library = isShown ? readLibrary() : undefined
    if (!library) return { usedKnowledge: [] }
    const projectId = trimmedText(context.projectId)
    const references = buildSelectedReferenceKnowledge(context, library, projectId)
    const isOwn = (document: KnowledgeDocument) => document.projectId === projectId && !isReferenceDocument(document)
    const isShared = projectId !== '' && isTicked(context.enabledContextModules, 'knowledge')
    const own = isShared ? library.knowledgeDocuments.filter(isOwn) : []
    const others = own.filter((document) => !isProjectConstraint(document))
    // Most requests bring the constraints, and their prompts have a place for them.
    const lacksThem = context.knowledgeDocuments === undefined && context.projectConstraints === undefined
    return {
      usedKnowledge: [
        ...references,
        ...constraintItem(lacksThem ? own.filter(isProjectConstraint) : []),
        ...rankProjectDocuments(context, others, projectId).map(toItem),
      ],
    }
  }
}

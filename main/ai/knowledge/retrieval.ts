// Which knowledge documents a task gets to see, decided by the words and people that they share with it.

import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { type AiTaskKind, DRAFT_TASKS, OPENING_TASKS, SCRIPT_SPLIT_TASKS } from '@shared/ai/task-kinds'
import type { AiTaskContext, AiTaskPayload, KnowledgeContext, RetrievedKnowledgeItem } from '@shared/ai/types'
import { isTicked } from '@shared/assistant/context-modules'
import { namesOfPeopleIn } from '@shared/episodes/people-in'
import type { NamedAsset } from '@shared/episodes/types'
import { isAuditReport } from '@shared/knowledge/audit-report'
import { isNote } from '@shared/knowledge/binding'
import { CONSTRAINT_MARK, CONSTRAINTS_ID, isProjectConstraint } from '@shared/knowledge/constraints'
import { isProjectKnowledgeSource } from '@shared/knowledge/documents'
import { isOpeningDraft } from '@shared/knowledge/opening-drafts'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument, KnowledgeLibrary, KnowledgeSourceType } from '@shared/knowledge/types'
import { resolveStoryboardSoftCheckPhase } from '@shared/storyboard/soft-check-report'
import { normalizeSearchValue } from '@shared/text/search'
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
  ...OPENING_TASKS,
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
/** Its hundreds of words must not outweigh whom the task names. */
const OPENING_WEIGHT = 0.3

const BASE_SCORES: Partial<Record<KnowledgeSourceType, number>> = {
  'canon-fact': 3.4,
  'chapter-summary': 2.8,
  'workflow-document': 2.4,
}
const SCORE_THRESHOLD = 2
const SHORTLIST = { project: 3, other: 2, total: 5 }
const MAX_PROJECT_ITEMS = 4

/** What the task speaks of, and how the chapter begins where it has text. */
function buildKnowledgeQueries(context: AiTaskContext): string[] {
  const asked = scalarTextList(QUERY_FIELDS.map((field) => context[field])).join('\n')
  const opening = asText(context.chapterContent).slice(0, QUERY_CONTENT_LENGTH)
  return [asked, opening].map(normalizeSearchValue)
}

/** How much a document tells of each word. */
function matchesIn(document: KnowledgeDocument, tokens: readonly string[]): number[] {
  const keywords = trimmedList(document.keywords).map(normalizeSearchValue)
  const title = normalizeSearchValue(document.title)
  const label = normalizeSearchValue(document.sourceLabel)
  const summary = normalizeSearchValue(document.summary)
  const whole = [title, label, summary, normalizeSearchValue(document.content)].join('\n')
  return tokens.map((token) => {
    let points = 0
    if (keywords.includes(token)) points += 4
    else if (keywords.some((keyword) => keyword.includes(token) || token.includes(keyword))) points += 2.5
    if (title.includes(token)) points += 2
    if (label.includes(token)) points += 1.5
    if (summary.includes(token)) points += 1.2
    if (whole.includes(token)) points += 0.6
    return points
  })
}

interface ScoredDocument {
  document: KnowledgeDocument
  /** Whether it belongs to the task at all. */
  match: number
  rank: number
}

/** What the chapter's opening shares with a document counts the less, the more of them have it. */
function scoreDocuments(
  documents: readonly KnowledgeDocument[],
  asked: readonly string[],
  opening: readonly string[],
): ScoredDocument[] {
  const tokens = [...asked, ...opening]
  const matches = documents.map((document) => matchesIn(document, tokens))
  const weights = tokens.map((_, at) => {
    if (at < asked.length) return 1
    return OPENING_WEIGHT / Math.max(1, matches.filter((points) => points[at]).length)
  })
  return documents.map((document, index) => {
    const points = matches[index] ?? []
    const base = BASE_SCORES[document.sourceType] ?? 1
    return {
      document,
      match: points.reduce((sum, each) => sum + each, base),
      rank: points.reduce((sum, each, at) => sum + each * (weights[at] ?? 1), base),
    }
  })
}

/** The shortlist keeps room for documents that are not the project's own memory. */
function selectBest(scored: readonly ScoredDocument[]): KnowledgeDocument[] {
  const ranked = scored.filter(({ match }) => match > SCORE_THRESHOLD).sort((a, b) => b.rank - a.rank)
  const project = ranked.filter(({ document }) => isProjectKnowledgeSource(document.sourceType))
  const other = ranked.filter(({ document }) => !isProjectKnowledgeSource(document.sourceType))
  const leading = [...project.slice(0, SHORTLIST.project), ...other.slice(0, SHORTLIST.other)]
  return uniqueBy([...leading, ...ranked], ({ document }) => document.id)
    .slice(0, SHORTLIST.total)
    .sort((a, b) => b.rank - a.rank)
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
  ...(isNote(document) && { isNote: true }),
})

/** All in one item, so that none of them takes the place of what the task speaks of. */
function constraintItem(constraints: readonly KnowledgeDocument[]): RetrievedKnowledgeItem[] {
  const snippet = formatProjectConstraints(constraints, 'first-draft')
  const keywords = trimmedList(
    constraints.map(({ title }) => title),
    { maxItems: MAX_ITEM_KEYWORDS },
  )
  return snippet ? [{ ...CONSTRAINT_MARK, documentId: CONSTRAINTS_ID, title: '项目约束', snippet, keywords }] : []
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
    if (documents.length === 0) return []
    const cast = readCast(projectId)
    const known = documents.flatMap(({ keywords }) => trimmedList(keywords).map(normalizeSearchValue))
    // Hardly any name is a word. Somebody without a card may be a keyword.
    const tokensOf = (query: string) => {
      const keywords = known.filter((keyword) => keyword.length > 1 && query.includes(keyword))
      return [...new Set([...namesOfPeopleIn(query, cast), ...keywords, ...wordsOf(query), ...unknownNamesIn(query)])]
    }
    const [asked = [], opening = []] = buildKnowledgeQueries(context).map(tokensOf)
    if (asked.length + opening.length === 0) return []
    const others = opening.filter((token) => !asked.includes(token))
    return selectBest(scoreDocuments(documents, asked, others))
  }

  return function retrieveKnowledgeContext({ task, context }: AiTaskPayload): KnowledgeContext {
    // A soft check is shown the storyboard and its source alone.
    const isShown = KNOWLEDGE_RETRIEVAL_TASKS.has(task) && !resolveStoryboardSoftCheckPhase(context)
    const library = isShown ? readLibrary() : undefined
    if (!library) return { usedKnowledge: [] }
    const projectId = trimmedText(context.projectId)
    const references = buildSelectedReferenceKnowledge(context, library, projectId)
    const isOwn = (document: KnowledgeDocument) =>
      document.projectId === projectId && (isNote(document) || !isReferenceDocument(document))
    const isShared = projectId !== '' && isTicked(context.enabledContextModules, 'knowledge')
    const own = isShared ? library.knowledgeDocuments.filter(isOwn) : []
    // A draft would write the audit's advice into the book. The chapter's assistant, which also writes, can read it.
    const isForTask = (document: KnowledgeDocument) =>
      !isOpeningDraft(document) && (task === 'global-assistant' || !isAuditReport(document))
    const others = own.filter((document) => !isProjectConstraint(document) && isForTask(document))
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

// A model's review counts only as far as its evidence is found again in the storyboard and the source.
import { findWholeRecord } from '@shared/ai/extract-json'
import { asList, asRecord, asText, isOneOf, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { parseStoryboardCheckShots, storyboardCheckBody } from './check-shots'
import { bounded, isExcludedStoryboardIssue } from './soft-check-report'
import {
  STORYBOARD_CHECK_DIMENSIONS,
  type StoryboardCheckDimension,
  type StoryboardSoftCheckEntry,
  type StoryboardSoftCheckIssue,
} from './types'

interface StoryboardSemanticCheck {
  checks: StoryboardSoftCheckEntry[]
  issues: StoryboardSoftCheckIssue[]
  status: 'completed' | 'incomplete'
}

interface Evidence {
  source: string
  body: string
  /** Each shot's text by its id. */
  rows: Map<unknown, string>
}

const MAX_ISSUES = 40
const MIN_QUOTE_LENGTH = 4
/** How far from a shot the transition line may stand that is quoted for it. */
const TRANSITION_REACH = 600

function judgeDimension(id: StoryboardCheckDimension, reply: unknown, { rows }: Evidence): StoryboardSoftCheckEntry {
  const entries = recordList(reply).filter((entry) => entry.id === id)
  const { status, summary: given, evidence } = entries[0] ?? {}
  const isAnchored = recordList(evidence).some(({ shotId, quote }) => {
    const words = trimmedText(quote)
    return words.length >= MIN_QUOTE_LENGTH && rows.get(shotId)?.includes(words)
  })
  const summary = bounded(given) || '该项未完成可核对的独立复核。'
  if (status === 'checked' && isAnchored && entries.length === 1) return { id, status, summary }
  if (id === 'modules' && status === 'not-applicable' && trimmedText(given).length > 5) return { id, status, summary }
  return { id, status: 'uncertain', summary }
}

function standsAtShot(quote: string, row: string, body: string): boolean {
  if (row.includes(quote)) return true
  const at = /承上|衔接至/.test(quote) ? body.indexOf(quote) : -1
  return at >= 0 && Math.abs(at - body.indexOf(row)) < TRANSITION_REACH
}

function readIssue(entry: UnknownRecord, id: string, evidence: Evidence): StoryboardSoftCheckIssue | undefined {
  const { category } = entry
  const shotIds = asList(entry.shotIds).filter((shotId) => typeof shotId === 'string')
  const rows = shotIds.flatMap((shotId) => evidence.rows.get(shotId) ?? [])
  const outputQuote = trimmedText(entry.outputQuote)
  const sourceQuote = trimmedText(entry.sourceQuote)
  const needsSource = category === 'source' || category === 'emotion'
  const isFounded =
    rows.length === shotIds.length &&
    outputQuote.length >= MIN_QUOTE_LENGTH &&
    rows.some((row) => standsAtShot(outputQuote, row, evidence.body)) &&
    (!needsSource || sourceQuote.length >= MIN_QUOTE_LENGTH) &&
    evidence.source.includes(sourceQuote)
  if (!isFounded || !isOneOf(category, STORYBOARD_CHECK_DIMENSIONS) || !asText(entry.message).trim()) return undefined
  return {
    id,
    origin: 'model',
    category,
    shotIds,
    outputQuote: bounded(outputQuote),
    ...(sourceQuote && { sourceQuote: bounded(sourceQuote) }),
    message: bounded(entry.message),
    suggestion: bounded(entry.suggestion),
    confidence: entry.confidence === 'high' ? 'high' : 'medium',
  }
}

/** A reply that is no JSON object reads as empty. Throws only for a storyboard over capacity. */
export function parseStoryboardSemanticCheck(
  replyText: string,
  source: string,
  storyboard: string,
): StoryboardSemanticCheck {
  const reply = asRecord(findWholeRecord(replyText)?.data)
  const rows = new Map(parseStoryboardCheckShots(storyboard).map(({ id, row }) => [id, row]))
  const evidence: Evidence = { source, body: storyboardCheckBody(storyboard), rows }

  const checks = STORYBOARD_CHECK_DIMENSIONS.map((id) => judgeDimension(id, reply.checks, evidence))
  const errors = checks
    .filter(({ status }) => status === 'uncertain')
    .map(({ id }) => `${id}缺少可核对证据或尚有不确定性`)
  if (!Array.isArray(reply.issues) || reply.issues.length > MAX_ISSUES) errors.push('问题列表缺失或超出上限')

  const issues: StoryboardSoftCheckIssue[] = []
  for (const [index, entry] of asList(reply.issues).slice(0, MAX_ISSUES).map(asRecord).entries()) {
    if (isExcludedStoryboardIssue(entry)) continue
    const issue = readIssue(entry, `model-${index + 1}`, evidence)
    if (issue) issues.push(issue)
    else errors.push(`第${index + 1}条问题的来源或镜头证据不成立`)
  }
  if (!errors.length) return { checks, issues, status: 'completed' }

  const doubted = (check: StoryboardSoftCheckEntry): StoryboardSoftCheckEntry => ({
    ...check,
    status: 'uncertain',
    summary: `${check.summary}；证据核对待完成：${errors.join('；')}`,
  })
  return {
    checks: checks.map((check) => (check.id === 'source' ? doubted(check) : check)),
    issues,
    status: 'incomplete',
  }
}

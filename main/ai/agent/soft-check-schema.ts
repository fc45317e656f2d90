// The form of a soft check's reply, tightened to the storyboard at hand.
import type { StructuredSchema } from '@shared/ai/generation'
import {
  createQuoteFinder,
  readShotId,
  storyboardShotQuotes,
  storyboardSourceQuotes,
} from '@shared/storyboard/soft-check-quotes'
import { STORYBOARD_CHECK_LIMIT } from '@shared/storyboard/soft-check-report'
import {
  STORYBOARD_CHECK_DIMENSIONS,
  STORYBOARD_CHECK_STATUSES,
  type StoryboardCheckDimension,
} from '@shared/storyboard/types'
import {
  asList,
  asRecord,
  asText,
  isOneOf,
  isRecord,
  parseJson,
  recordList,
  scalarText,
  scalarTextList,
  type UnknownRecord,
} from '@shared/values'
import { z } from 'zod'

const MAX_SHOTS = 100
const MAX_SOURCE_QUOTES = 500
const MAX_EVIDENCE = 20
const MAX_ISSUES = 40
const MAX_EDITS = 12

const text = z.string()

const checkEntry = z.object({
  id: z.enum(STORYBOARD_CHECK_DIMENSIONS),
  status: z.enum(STORYBOARD_CHECK_STATUSES),
  summary: text,
})
const issueEntry = z.object({
  category: z.enum(STORYBOARD_CHECK_DIMENSIONS),
  message: text,
  suggestion: text.optional(),
  confidence: text.optional(),
})
const editEntry = z.object({ oldText: text, newText: text })

/** Accepts all that the page's reader can use; further fields pass. */
export const semanticCheckSchema = z.looseObject({
  checks: z.array(
    z.looseObject({
      ...checkEntry.shape,
      evidence: z.array(z.looseObject({ shotId: text, quote: text })).optional(),
    }),
  ),
  issues: z.array(
    z.looseObject({
      ...issueEntry.shape,
      shotIds: z.array(text),
      outputQuote: text,
      sourceQuote: text.optional(),
    }),
  ),
})

export const repairSchema = z.looseObject({
  edits: z.array(z.looseObject({ ...editEntry.shape, issueIds: z.array(text) })),
})

/** Closed lists of what can be cited. Too long a list, or a shot without words to quote, leaves the open form. */
export function semanticSchemaForRequest(userPrompt: string): StructuredSchema {
  const { source, output } = asRecord(parseJson(userPrompt))
  if (typeof source !== 'string' || typeof output !== 'string') return semanticCheckSchema
  if (Math.max(source.length, output.length) > STORYBOARD_CHECK_LIMIT) return semanticCheckSchema
  const shots = storyboardShotQuotes(output)
  const sourceQuotes = storyboardSourceQuotes(source)
  const isBounded = shots.length > 0 && shots.length <= MAX_SHOTS && sourceQuotes.length <= MAX_SOURCE_QUOTES
  if (!isBounded || shots.some(({ quotes }) => !quotes.length)) return semanticCheckSchema

  // Quote and shot stand in one form, so that no quote can be given to another shot.
  const evidence = z.union(
    shots.map(({ shotId, quotes }) => z.strictObject({ shotId: z.literal(shotId), quote: z.enum(quotes) })),
  )
  const issue = z.strictObject({
    ...issueEntry.shape,
    shotIds: z
      .array(z.enum(shots.map(({ shotId }) => shotId)))
      .min(1)
      .max(MAX_EVIDENCE),
    outputQuote: z.enum([...new Set(shots.flatMap(({ quotes }) => quotes))]),
    sourceQuote: z.enum(['', ...sourceQuotes]),
  })
  return z.strictObject({
    checks: z
      .array(z.strictObject({ ...checkEntry.shape, evidence: z.array(evidence).max(MAX_EVIDENCE) }))
      .length(STORYBOARD_CHECK_DIMENSIONS.length),
    issues: z.array(issue).max(MAX_ISSUES),
  })
}

const DIMENSION_WORDS: readonly [RegExp, StoryboardCheckDimension][] = [
  [/结构|时间轴|structure/i, 'structure'],
  [/来源|原文|忠实|source/i, 'source'],
  [/连[续贯]|衔接|continu/i, 'continuity'],
  [/情绪|情感|表演|emotion/i, 'emotion'],
  [/模块|服装|外观|module/i, 'modules'],
]

const readDimension = (written: unknown) => DIMENSION_WORDS.find(([words]) => words.test(scalarText(written)))?.[1]

function readStatus(written: unknown): string {
  const word = scalarText(written).replaceAll('_', '-')
  if (isOneOf(word, STORYBOARD_CHECK_STATUSES)) return word
  if (/不适用|n\/?a|not.applicable/i.test(word)) return 'not-applicable'
  return /^(?:pass|ok|done|通过|已|完成|无问题)/i.test(word) ? 'checked' : 'uncertain'
}

/** Also { structure: { status … } } in place of a list. */
const checksIn = (checks: unknown) =>
  Array.isArray(checks)
    ? recordList(checks)
    : Object.entries(asRecord(checks)).map(([id, entry]) => ({ id, ...asRecord(entry) }) as UnknownRecord)

/** Also { result: { checks … } } */
function reviewIn(reply: unknown): UnknownRecord {
  const record = asRecord(reply)
  const [inner, ...others] = Object.values(record)
  return isRecord(inner) && Array.isArray(inner.issues) && others.length === 0 ? inner : record
}

/**
 * A review by a line that enforces no schema: it says more than was asked, names things in its own words and quotes half
 * a clause. An entry that cannot be read costs only itself, and one that nothing bears out is left to the page to refuse.
 */
export function readFreeReview(reply: unknown, userPrompt: string): object {
  const { source, output } = asRecord(parseJson(userPrompt))
  const quotes = createQuoteFinder(asText(source), asText(output))
  const { checks, issues } = reviewIn(reply)
  const readable = recordList(issues)
  return {
    checks: checksIn(checks).map(({ id, status, summary, evidence }) => ({
      id: readDimension(id) ?? id,
      status: readStatus(status),
      summary: asText(summary),
      evidence: recordList(isRecord(evidence) ? [evidence] : evidence)
        .map(({ shotId, quote }) => ({ shotId: readShotId(shotId), quote }))
        .map(({ shotId, quote }) => ({ shotId, quote: quotes.inShots(asText(quote), [shotId]) }))
        .filter(({ quote }) => quote),
    })),
    // Whatever else stands here is no proof that nothing was found.
    issues: readable.length > 0 ? readable.map((issue) => readFreeIssue(issue, quotes)) : issues === null ? [] : issues,
  }
}

/** The page looks for the evidence again, and tells what it has not found. */
export function isReadableReview(review: unknown): boolean {
  const { success, data } = semanticCheckSchema.safeParse(review)
  return success && data.checks.length > 0
}

function readFreeIssue(issue: UnknownRecord, quotes: ReturnType<typeof createQuoteFinder>): object {
  const { category, outputQuote, sourceQuote, message, suggestion, confidence } = issue
  const given = issue.shotIds ?? issue.shotId
  const written = typeof given === 'string' ? given.split(/[、，,\s]+/) : asList(given)
  const shotIds = written.length > 0 ? written.map(readShotId) : quotes.shotsWith(asText(outputQuote))
  return {
    category: readDimension(category) ?? 'continuity',
    shotIds,
    outputQuote: quotes.inShots(asText(outputQuote), shotIds, 1),
    sourceQuote: quotes.inSource(asText(sourceQuote)),
    message: asText(message),
    suggestion: asText(suggestion),
    confidence: asText(confidence),
  }
}

/** A repair by such a line. In a windowed one an edit need not say which issue it mends: there is but one. */
export function readFreeRepair(reply: unknown, userPrompt: string): object {
  const { windowed, issues } = asRecord(parseJson(userPrompt))
  const onlyIssue = windowed === true ? recordList(issues).map(({ id }) => id) : []
  const readEdit = ({ oldText, newText, issueIds }: UnknownRecord) => ({
    oldText,
    newText,
    issueIds: scalarTextList(issueIds).length > 0 ? issueIds : onlyIssue,
  })
  const { edits } = asRecord(reply)
  return { edits: Array.isArray(edits) ? edits.map((edit) => readEdit(asRecord(edit))) : edits }
}

/** A windowed repair mends one issue alone. Throws when it does not say which, or in which shots. */
export function repairSchemaForRequest(userPrompt: string): StructuredSchema {
  const { windowed, issues, targetShotIds } = asRecord(parseJson(userPrompt))
  if (windowed !== true) return repairSchema
  const [issue, ...others] = recordList(issues)
  const issueId = others.length ? '' : scalarText(issue?.id)
  if (!issueId || !scalarTextList(targetShotIds).length) throw new Error('窗口化修正缺少唯一问题或目标镜头。')
  const edit = z.strictObject({ ...editEntry.shape, issueIds: z.array(z.literal(issueId)).length(1) })
  return z.strictObject({ edits: z.array(edit).max(MAX_EDITS) })
}

// The form of a soft check's reply, tightened to the storyboard at hand.
import type { StructuredSchema } from '@shared/ai/generation'
import { createQuoteFinder, storyboardShotQuotes, storyboardSourceQuotes } from '@shared/storyboard/soft-check-quotes'
import { STORYBOARD_CHECK_LIMIT } from '@shared/storyboard/soft-check-report'
import { STORYBOARD_CHECK_DIMENSIONS, STORYBOARD_CHECK_STATUSES } from '@shared/storyboard/types'
import {
  asList,
  asRecord,
  asText,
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

/**
 * A review by a line that enforces no schema: it says more than was asked, and quotes half a clause. Without this one
 * such quote would cost the whole review. Invented quotes stay, and are refused.
 */
export function readFreeReview(reply: unknown, userPrompt: string): object {
  const { source, output } = asRecord(parseJson(userPrompt))
  const quotes = createQuoteFinder(asText(source), asText(output))
  const { checks, issues } = asRecord(reply)
  return {
    checks: recordList(checks).map(({ id, status, summary, evidence }) => ({
      id,
      status,
      summary,
      evidence: recordList(evidence)
        .map(({ shotId, quote }) => ({ shotId, quote: quotes.inShots(asText(quote), [shotId]) }))
        .filter(({ quote }) => quote),
    })),
    // Whatever else stands here is no proof that nothing was found.
    issues: Array.isArray(issues) ? issues.map((issue) => readFreeIssue(asRecord(issue), quotes)) : issues,
  }
}

function readFreeIssue(issue: UnknownRecord, quotes: ReturnType<typeof createQuoteFinder>): object {
  const { category, outputQuote, sourceQuote, message, suggestion, confidence } = issue
  const shotIds = typeof issue.shotIds === 'string' ? issue.shotIds.split(/[、，,\s]+/) : issue.shotIds
  return {
    category,
    shotIds,
    outputQuote: quotes.inShots(asText(outputQuote), asList(shotIds)),
    sourceQuote: quotes.inSource(asText(sourceQuote)),
    message,
    suggestion: suggestion ?? undefined,
    confidence: confidence ?? undefined,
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

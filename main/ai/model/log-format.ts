import type { RetrievedKnowledgeItem } from '@shared/ai/types'
import { sanitizeLog } from '@shared/logging/redact'
import type { PickedSkill } from '@shared/skills/types'
import { cutText, trimmedText } from '@shared/values'

const DETAIL_LENGTH = 1200

/** Uncut, so that whole replies reach the log. */
export const redact = (text: string): string => sanitizeLog(text, Number.POSITIVE_INFINITY)

/** Secrets go before the cut: half a secret is no longer recognised as one. */
export function preview(text: string, length: number, mark = ''): string {
  return cutText(redact(text).replace(/\s+/g, ' ').trim(), length, mark)
}

export function toJsonText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}

export function formatErrorDetails(error: unknown, chain: unknown[] = []): string {
  if (typeof error !== 'object' || error === null || chain.includes(error)) return ''
  const {
    statusCode,
    responseBody,
    data,
    cause,
  }: Partial<Record<'statusCode' | 'responseBody' | 'data' | 'cause', unknown>> = error
  const causeDetails = formatErrorDetails(cause, [...chain, error])
  return [
    (typeof statusCode === 'number' || typeof statusCode === 'string') && `statusCode: ${statusCode}`,
    trimmedText(responseBody) && `responseBody: ${sanitizeLog(String(responseBody), DETAIL_LENGTH)}`,
    data !== undefined && data !== null && `data: ${sanitizeLog(toJsonText(data), DETAIL_LENGTH)}`,
    causeDetails && `cause: ${causeDetails}`,
  ]
    .filter(Boolean)
    .join('\n')
}

export function formatSkill(skill: PickedSkill, index: number): string {
  const { task, stage, trigger, narrative, length, priority } = skill.scoreBreakdown
  const parts = `task=${task} stage=${stage} trig=${trigger} narr=${narrative} len=${length} prio=${priority.toFixed(1)}`
  const facts = [
    `score=${skill.score.toFixed(1)} [${parts}]`,
    `routedRefs=${skill.referenceContents.length}`,
    `availableRefs=${skill.availableReferenceCount}`,
    `linkedRefs=${skill.linkedReferenceCount}`,
    `content=${skill.content.length}字`,
  ]
  return `  ${index + 1}. ${skill.id} (${facts.join(', ')})`
}

export function formatKnowledge(item: RetrievedKnowledgeItem, index: number): string {
  const keywords = item.keywords.length > 0 ? ` (${item.keywords.slice(0, 5).join('、')})` : ''
  const heading = `  ${index + 1}. [${item.sourceType}] ${item.title} <- ${item.sourceLabel}${keywords}`
  return `${heading}\n     ${preview(item.snippet, 80)}`
}

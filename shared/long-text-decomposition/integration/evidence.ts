import { isRecord } from '../../values'
import { ContentValidationError } from '../content-errors'
import { canonical } from '../encoding'
import { parseLongTextModelJson } from '../model-json'
import type { ReadingCard } from '../reading/card'
import { assertScope } from '../reading/coverage'
import { evidenceById, snippetOf } from '../reading/quotes'

const UNTOUCHED = ['evidenceBindings', 'excludedEntities']
const EVIDENCE_POSITIONS = ['evidence', 'sourceRefs', 'appearances']

/** Puts chapter title and quote where the model named an evidence id. */
export function materializeIntegrationEvidence(reply: unknown, cards: readonly ReadingCard[]): unknown {
  if (cards[0]) assertScope(cards, cards[0])
  const known = evidenceById(cards)
  const conflict = cards.flatMap((card) => card.evidence).find((it) => canonical(it) !== canonical(known.get(it.id)))
  if (conflict) {
    throw new ContentValidationError('CONFLICTING_EVIDENCE_ID', '同一证据ID对应不同原文范围，不能猜测引用', [
      conflict.id,
    ])
  }

  function walkMembers(record: object) {
    return Object.fromEntries(Object.entries(record).map(([key, member]) => [key, walk(member, key)]))
  }
  function walk(value: unknown, field: string): unknown {
    if (UNTOUCHED.includes(field)) return value
    if (Array.isArray(value)) return value.map((entry) => walk(entry, field))
    if (!isRecord(value)) return value
    if (!EVIDENCE_POSITIONS.includes(field) || !('evidenceId' in value)) return walkMembers(value)
    const { evidenceId, ...rest } = value
    const evidence = typeof evidenceId === 'string' && known.get(evidenceId)
    if (!evidence) {
      throw new ContentValidationError('UNKNOWN_EVIDENCE', '整合证据引用了范围外或无效的证据ID', [String(evidenceId)])
    }
    if ('snippet' in rest || 'chapterTitle' in rest) {
      const message = '证据ID与手写引文不能混用；请仅返回evidenceId'
      throw new ContentValidationError('MIXED_EVIDENCE_FORMAT', message, [evidence.id])
    }
    return { ...walkMembers(rest), ...snippetOf(evidence) }
  }
  return walk(parseLongTextModelJson(reply), '')
}

import { isRecord, parseJson } from '@shared/values'
import { closerOf, sanitizeJsonText, scanJsonMarks } from './json-scan'

type JsonRecord = Record<string, unknown>

export interface JsonExtraction {
  data: JsonRecord
  /** The reply was incomplete and the record was cut back to what had arrived. */
  salvaged: boolean
}

/** A place where the text can be cut, and the closers that make it whole again. */
interface Checkpoint {
  end: number
  closers: string
}

/** The first JSON record of a model's reply. Throws when there is none; never answers a made-up empty record. */
export function extractJsonObject(text: string): JsonRecord {
  return extractJsonObjectWithMeta(text).data
}

/** The same, or nothing when there is none. */
export function findJsonObject(text: string): JsonRecord | undefined {
  try {
    return extractJsonObject(text)
  } catch {
    return undefined
  }
}

/** With `closedEntriesOnly`, a cut never falls inside a list element or a nested object. */
export function extractJsonObjectWithMeta(
  text: string,
  { closedEntriesOnly = false }: { closedEntriesOnly?: boolean } = {},
): JsonExtraction {
  const body = /```json([\s\S]*?)```/i.exec(text)?.[1]?.trimStart() ?? text
  const start = body.search(/[{[]/)
  if (start >= 0) {
    const source = body.slice(start)
    const balanced = balancedPrefix(source)
    const slice = balanced ?? (closedEntriesOnly ? body : throughLastCloser(source))
    const whole = tryParseJsonRecord(slice) ?? parseRepaired(slice)
    if (whole) return { data: whole, salvaged: false }

    const partial = salvageTruncatedJsonObject(balanced ?? source, closedEntriesOnly)
    if (partial) return { data: partial, salvaged: true }
  }
  throw new Error('AI 返回的 JSON 不完整或格式错误。')
}

/** Whether the reply's record could only be read by cutting it back. */
export function needsSalvage(text: string): boolean {
  try {
    return extractJsonObjectWithMeta(text).salvaged
  } catch {
    return false
  }
}

/** A strict parse; a list gives its first record. */
export function tryParseJsonRecord(text: string): JsonRecord | undefined {
  const value = parseJson(text)
  if (Array.isArray(value)) return value.find(isRecord)
  return isRecord(value) ? value : undefined
}

export function salvageTruncatedJsonObject(text: string, closedEntriesOnly = false): JsonRecord | undefined {
  const start = text.indexOf('{')
  if (start < 0) return undefined
  const source = text.slice(start)
  const mayClose = (open: string) => !closedEntriesOnly || open.length <= 1 || (open.length === 2 && open[0] === ']')

  const checkpoints: Checkpoint[] = []
  let closers = ''
  const { endedInString } = scanJsonMarks(source, (mark, index) => {
    const closer = closerOf(mark)
    if (closer) {
      closers = closer + closers
      return
    }
    if (mark === closers[0]) closers = closers.slice(1)
    if (mayClose(closers)) checkpoints.push({ end: index + 1, closers })
  })

  const record = parseLastSoundCheckpoint(source, checkpoints)
  if (record) return record
  // A reply that stops right behind its opening brace has said nothing.
  if (source.trimEnd() === '{') return undefined
  if (closedEntriesOnly && (endedInString || !mayClose(closers))) return undefined
  return parseRepaired(source + (endedInString ? '"' : '') + closers)
}

/** Checkpoints before the first fault all parse and none behind it does, so bisection finds the last one. */
function parseLastSoundCheckpoint(source: string, checkpoints: Checkpoint[]): JsonRecord | undefined {
  let record: JsonRecord | undefined
  let low = 0
  let high = checkpoints.length
  while (low < high) {
    const middle = (low + high) >>> 1
    const checkpoint = checkpoints[middle]
    const parsed = checkpoint && parseRepaired(source.slice(0, checkpoint.end) + checkpoint.closers)
    if (parsed) {
      record = parsed
      low = middle + 1
    } else {
      high = middle
    }
  }
  return record
}

function parseRepaired(text: string): JsonRecord | undefined {
  return tryParseJsonRecord(sanitizeJsonText(text))
}

function balancedPrefix(source: string): string | undefined {
  const open: string[] = []
  let prefix: string | undefined
  scanJsonMarks(source, (mark, index) => {
    const closer = closerOf(mark)
    if (closer) open.push(closer)
    if (closer || mark === ',') return
    if (open.pop() !== mark) return 'stop'
    if (open.length > 0) return
    prefix = source.slice(0, index + 1)
    return 'stop'
  })
  return prefix
}

function throughLastCloser(source: string): string {
  return source.slice(0, source.lastIndexOf(source.startsWith('[') ? ']' : '}') + 1)
}

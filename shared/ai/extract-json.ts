import { isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { jsonrepair } from 'jsonrepair'
import { closerOf, mendJsonText, RECORD_START, sanitizeJsonText, scanJsonMarks } from './json-scan'

interface JsonExtraction {
  data: UnknownRecord
  /** The reply was incomplete and the record was cut back to what had arrived. */
  salvaged: boolean
}

/** A place where the text can be cut, and the closers that make it whole again. */
interface Checkpoint {
  end: number
  closers: string
}

const JSON_FENCE = /```json/i

/** The first JSON record of a model's reply. Throws when there is none; never answers a made-up empty record. */
export function extractJsonObject(text: string): UnknownRecord {
  return extractJsonObjectWithMeta(text).data
}

/** The same, or nothing when there is none. */
export function findJsonObject(text: string): UnknownRecord | undefined {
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
  const whole = findWholeRecord(text)
  if (whole) return { data: whole.data, salvaged: false }
  const partial = salvageTruncated(mendJsonText(fromFirstRecord(text)), closedEntriesOnly)
  if (partial) return { data: partial, salvaged: true }
  throw new Error('AI 返回的 JSON 不完整或格式错误。')
}

/** The list that a reply was asked for: under its name, under another one, or without a record around it. */
export function extractJsonList(text: string, name: string): unknown[] | undefined {
  const source = fromFirstRecord(text)
  const isBare = source.startsWith('[')
  const record = extractJsonObject(
    isBare ? `{"${name}":${source.slice(0, source.lastIndexOf(']') + 1 || undefined)}}` : text,
  )
  const lists = Object.values(record).filter(Array.isArray)
  return Array.isArray(record[name]) ? record[name] : lists.find((list) => list.some(isRecord))
}

/** The first record, mended where need be, and what follows it. Nothing when its end is missing. */
export function findWholeRecord(text: string): { data: UnknownRecord; rest: string } | undefined {
  const source = fromFirstRecord(text)
  const clean = readBalanced(source)
  if (clean) return clean
  const mended = mendJsonText(source)
  return readBalanced(mended) ?? readMended(mended) ?? readMended(source)
}

/** All that a reply holds, in its order: records, and lists that stand in the place of one. */
export function findWholeReplies(text: string): (UnknownRecord | unknown[])[] {
  const source = fromFirstRecord(text)
  const found = source.startsWith('[') ? findWholeList(source) : findWholeRecord(source)
  return found ? [found.data, ...findWholeReplies(found.rest)] : []
}

function findWholeList(source: string): { data: unknown[]; rest: string } | undefined {
  // A damaged list may seem to end early. Then it is read up to the last bracket.
  for (const end of [balancedEnd(source), source.lastIndexOf(']') + 1]) {
    const data = findWholeRecord(`{"list":${source.slice(0, end)}}`)?.data.list
    if (Array.isArray(data)) return { data, rest: source.slice(end) }
  }
  return undefined
}

/** With the closing brace that a model may forget at its end: nothing else is missing then. Any other text stays as it is. */
export function withLastBrace(text: string): string {
  const source = fromFirstRecord(text)
  // Behind its fence a model may go on to talk. A text of the record may hold a fence, too.
  const [beforeTalk = ''] = /^[\s\S]*(?=\n```)/.exec(source) ?? []
  const record = [source, beforeTalk]
    .map((candidate) => candidate.replace(/[\s`]+$/, ''))
    .find((candidate) => !candidate.endsWith(',') && !readBalanced(candidate) && readBalanced(`${candidate}}`))
  return record ? `${record}}` : text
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
function tryParseJsonRecord(text: string): UnknownRecord | undefined {
  const value = parseJson(text)
  if (Array.isArray(value)) return value.find(isRecord)
  return isRecord(value) ? value : undefined
}

function parseClean(text: string): UnknownRecord | undefined {
  return tryParseJsonRecord(text) ?? tryParseJsonRecord(sanitizeJsonText(text))
}

/** From the fence that announces JSON, unless that fence belongs to a text of the record itself. */
function fromFirstRecord(text: string): string {
  const [beforeFence = '', ...fenced] = text.split(JSON_FENCE)
  const body = beforeFence.trimStart().startsWith('{') || fenced.length === 0 ? text : fenced.join('```json')
  const start = body.search(RECORD_START)
  return start < 0 ? '' : body.slice(start)
}

function readBalanced(source: string) {
  const end = balancedEnd(source)
  const data = parseClean(source.slice(0, end))
  return data && { data, rest: source.slice(end) }
}

const countClosers = (text: string) => text.split(/[}\]]/).length

/** What needed further closers was cut, and must not pass for a whole record. */
function readMended(source: string) {
  const end = Math.max(source.lastIndexOf('}'), source.lastIndexOf(']')) + 1
  const slice = source.slice(0, end)
  try {
    const mended = jsonrepair(slice)
    const data = countClosers(mended) > countClosers(slice) ? undefined : tryParseJsonRecord(mended)
    return data && { data, rest: source.slice(end) }
  } catch {
    return undefined
  }
}

function salvageTruncated(text: string, closedEntriesOnly: boolean): UnknownRecord | undefined {
  if (!text) return undefined
  const source = text.slice(text.indexOf('{'))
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
  if (closedEntriesOnly && (endedInString || !mayClose(closers))) return undefined
  return parseClean(source + (endedInString ? '"' : '') + closers)
}

/** Checkpoints before the first fault all parse and none behind it does, so bisection finds the last one. */
function parseLastSoundCheckpoint(source: string, checkpoints: Checkpoint[]): UnknownRecord | undefined {
  let record: UnknownRecord | undefined
  let low = 0
  let high = checkpoints.length
  while (low < high) {
    const middle = (low + high) >>> 1
    const checkpoint = checkpoints[middle]
    const parsed = checkpoint && parseClean(source.slice(0, checkpoint.end) + checkpoint.closers)
    if (parsed) {
      record = parsed
      low = middle + 1
    } else {
      high = middle
    }
  }
  return record
}

/** Where the first value is closed, or 0. */
function balancedEnd(source: string): number {
  const open: string[] = []
  let end = 0
  scanJsonMarks(source, (mark, index) => {
    const closer = closerOf(mark)
    if (closer) open.push(closer)
    if (closer || mark === ',') return
    if (open.pop() !== mark) return 'stop'
    if (open.length > 0) return
    end = index + 1
    return 'stop'
  })
  return end
}

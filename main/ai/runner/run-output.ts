import { withoutTextMarks } from '@shared/ai/text-marks'
import { MAX_OUTPUT_MEDIA } from '@shared/knowledge/ai-runs'
import type { AiRunMedia, AiRunOutput } from '@shared/knowledge/types'
import { sanitizeLog } from '@shared/logging/redact'
import { dropUndefined, isRecord, trimmedText, type UnknownRecord } from '@shared/values'

const MAX_OUTPUT_TEXT_CHARS = 20_000
const MAX_OUTPUT_JSON_CHARS = 20_000
const MAX_DEPTH = 8
const MAX_LIST_ITEMS = 64

const EXPIRY_KEY = /^(expiresAt|expires_at|expiration|expires)$/i
const TEXT_KEY = /^(content|text|markdown|reportMarkdown|synthesisMarkdown|revisedPrompt|message|answer|output)$/i
const SKIPPED_KEY = /^(id|taskId|requestId|submitId|executionId|providerTrace|usage|metadata|headers)$/i
const URL_KEYS = ['url', 'uri', 'src', 'imageUrl', 'videoUrl', 'audioUrl', 'dataUrl']

const MEDIA_RULES = [
  {
    kind: 'image',
    named: /image(\/(png|jpe?g|webp|gif|avif|svg)|url|uri|src|data)/,
    path: /\.(png|jpe?g|webp|gif|avif|svg)$/,
  },
  { kind: 'video', named: /video(\/(mp4|webm|quicktime|ogg)|url|uri|src|data)/, path: /\.(mp4|webm|mov|m4v|ogg)$/ },
  { kind: 'audio', named: /audio(\/(mpeg|mp3|wav|ogg|aac|mp4)|url|uri|src|data)/, path: /\.(mp3|wav|m4a|aac|flac)$/ },
] as const

/** Prose that merely begins with an address is no link. */
function isMediaCandidate(text: string): boolean {
  return /^data:(image|video|audio)\//i.test(text) || /^(https?|cloud-asset):\/\/\S+$/i.test(text)
}

export function mediaKindFor(value: string, keyHint: string, mimeType = ''): AiRunMedia['kind'] | undefined {
  const words = `${keyHint} ${mimeType} ${value}`.toLowerCase()
  const named = MEDIA_RULES.find((rule) => rule.named.test(words))
  if (named || !URL.canParse(value)) return named?.kind
  const path = new URL(value).pathname.toLowerCase()
  return MEDIA_RULES.find((rule) => rule.path.test(path))?.kind
}

interface Findings {
  text: string
  /** By address. */
  media: Map<string, AiRunMedia>
  expiresAt?: string
}

function visitText(found: Findings, text: string, key: string): void {
  if (!text) return
  if (EXPIRY_KEY.test(key)) found.expiresAt = text
  const kind = isMediaCandidate(text) ? mediaKindFor(text, key) : undefined
  if (kind && !found.media.has(text)) found.media.set(text, { kind, url: text, mimeType: `${kind}/*` })
  else if (TEXT_KEY.test(key) && text.length > found.text.length) found.text = text
}

function collectMediaRecord(found: Findings, record: UnknownRecord, key: string): void {
  const url = URL_KEYS.map((name) => trimmedText(record[name])).find(Boolean)
  if (!url || found.media.has(url)) return
  const mimeType = trimmedText(record.mimeType) || trimmedText(record.mime_type)
  const kind = mediaKindFor(url, key, mimeType)
  if (!kind) return
  found.media.set(
    url,
    dropUndefined<AiRunMedia>({
      kind,
      url,
      mimeType: mimeType || undefined,
      posterUrl: trimmedText(record.posterUrl) || undefined,
      title: trimmedText(record.title) || undefined,
    }),
  )
}

function visit(found: Findings, value: unknown, key: string, depth: number): void {
  if (depth > MAX_DEPTH || found.media.size >= MAX_OUTPUT_MEDIA) return
  if (typeof value === 'string') {
    visitText(found, value.trim(), key)
  } else if (Array.isArray(value)) {
    for (const item of value.slice(0, MAX_LIST_ITEMS)) visit(found, item, key, depth + 1)
  } else if (isRecord(value)) {
    collectMediaRecord(found, value, key)
    for (const [name, member] of Object.entries(value)) {
      if (!SKIPPED_KEY.test(name)) visit(found, member, name, depth + 1)
    }
  }
}

function asJson(value: unknown): string {
  try {
    return sanitizeLog(JSON.stringify(value, null, 2) ?? '', MAX_OUTPUT_JSON_CHARS)
  } catch {
    return ''
  }
}

/** What the run log shows of a result: its main text and its media, or else its JSON. */
export function normalizeAiRunOutput(value: unknown): AiRunOutput | undefined {
  if (value === undefined || value === null) return undefined
  const found: Findings = { text: '', media: new Map() }
  visit(found, value, '', 0)
  const media = [...found.media.values()]
  const text = sanitizeLog(withoutTextMarks(found.text), MAX_OUTPUT_TEXT_CHARS)
  const structuredJson = text || media.length > 0 ? '' : asJson(value)
  if (!text && media.length === 0 && !structuredJson) return undefined
  return {
    ...(text && { text }),
    ...(media.length > 0 && { media }),
    ...(structuredJson && { structuredJson }),
    ...(found.expiresAt && { expiresAt: found.expiresAt }),
  }
}

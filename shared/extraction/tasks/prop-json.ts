// A prop answer in JSON is still read. It brings its own evidence and claims, so all of that is checked.
import { extractJsonList, extractJsonObject } from '@shared/ai/extract-json'
import { readInForm } from '@shared/ai/reply-form'
import { normalizePropName } from '@shared/props/labels'
import type { ExtractedProp } from '@shared/props/types'
import { ASSET_IMPORTANCES, type EvidenceSnippet } from '@shared/scenes/types'
import { withoutWhitespace } from '@shared/text/plain-text'
import {
  asList,
  asText,
  choice,
  clampedNumber,
  dropUndefined,
  recordList,
  scalarText,
  textFields,
  type UnknownRecord,
} from '@shared/values'
import { EXTRACTION_LIMITS, type PropExtractionResult } from '../candidates'
import { asInChunk, distinctTexts, type StepContext } from './common'
import { compactSections, parsePropText, withIssues } from './prop-text'

/**
 * The limit holds for evidence and appearances separately, so a prop can keep up to eight
 * quotations.
 */
const MAX_QUOTES = 4

/** What the prompt asks for in plain text. */
const PLAIN_FORM = { name: '', description: '' }

const quoteOf = (raw: UnknownRecord, maxLength: number): EvidenceSnippet => ({
  chapterTitle: scalarText(raw.chapterTitle),
  snippet: scalarText(raw.snippet, maxLength),
})

/**
 * A quotation counts only with both a chapter title and a snippet. Filtering comes before the cut,
 * so incomplete ones take up no place: of six quotations whose first two lack a title, the third
 * to the sixth are kept.
 */
const wholeQuotes = <Quote extends EvidenceSnippet>(quotes: Quote[]) =>
  quotes.filter(({ chapterTitle, snippet }) => chapterTitle && snippet).slice(0, MAX_QUOTES)

function readProp(raw: UnknownRecord): ExtractedProp {
  const evidence = wholeQuotes(recordList(raw.evidence).map((entry) => quoteOf(entry, 160)))
  const appearances = wholeQuotes(
    recordList(raw.appearances).map((entry) => ({
      ...quoteOf(entry, 180),
      ...textFields(entry, 'sceneName', 'holderName', 'state', 'function'),
    })),
  )
  const quotedTitles = [...evidence, ...appearances].map(({ chapterTitle }) => chapterTitle)
  // The model's own titles come first and those of the quotations after them, so the fallback for
  // `firstSeenTitle` below prefers what the model listed. The limit of 40 binds only the model's
  // list.
  const chapterTitles = distinctTexts([...distinctTexts(raw.chapterTitles, 40), ...quotedTitles])
  // Identity claims that are empty become undefined and are left out, which `propGroundingErrors`
  // reads as no claim made.
  return dropUndefined({
    name: scalarText(raw.name),
    matchedPropId: scalarText(raw.matchedPropId) || undefined,
    identityEvidence: scalarText(raw.identityEvidence) || undefined,
    canonicalNameEvidence: scalarText(raw.canonicalNameEvidence) || undefined,
    aliases: distinctTexts(raw.aliases, 12),
    type: scalarText(raw.type) || '道具',
    ...textFields(raw, 'description', 'visualDescription', 'storyFunction', 'currentState'),
    firstSeenTitle: scalarText(raw.firstSeenTitle) || (chapterTitles[0] ?? ''),
    chapterTitles,
    ...textFields(raw, 'sceneName', 'holderName'),
    tags: distinctTexts(raw.tags, 10),
    appearances,
    evidence,
    importance: choice(scalarText(raw.importance), ASSET_IMPORTANCES, 'minor'),
    confidence: clampedNumber(raw.confidence, 0, 1, 0.75),
  })
}

/** Records that hold no more than the text that was asked for; nothing when they bring proofs, which are to be checked. */
export function readPlainRecords(reply: string): PropExtractionResult | undefined {
  const entries = recordList(extractJsonList(reply, 'props')).map((entry) => readInForm(entry, PLAIN_FORM))
  // One entry with a proof sends the whole reply to `parsePropJson`, through the `??` in the
  // handler. So does an empty list: there it is a valid empty result, whereas `parsePropText`
  // would record an issue for a text with nothing in it.
  if (!entries.length || entries.some(({ evidence, matchedPropId }) => evidence || matchedPropId)) return undefined
  // Written out as text, the records take the same path as a plain answer: `propText` is set, and
  // evidence is later found by name. A record with no description ends up as an issue, not as a
  // prop.
  return parsePropText(
    entries.map(({ name, description }) => `道具：${scalarText(name)}\n描述：${scalarText(description)}`).join('\n\n'),
  )
}

export function parsePropJson(reply: string, context: StepContext): PropExtractionResult {
  // The spelling and the chapter titles are matched to the chunk here, before `groundPropJson`
  // compares them literally; without this step a shortened title would fail as an unknown chapter.
  const { props } = asInChunk(extractJsonObject(reply), context)
  if (!Array.isArray(props)) throw new Error('缺少 props 数组，不能视为空结果')
  return { props: recordList(props.slice(0, EXTRACTION_LIMITS.props)).map(readProp) }
}

/**
 * Both sides of each comparison lose their white space, so a quotation that runs over a line break
 * is still found. `names` expects a label that is already normalized, while `holds` and `proves`
 * take the text as the model gave it. `holds` turns down an empty passage first, because every
 * string includes the empty one.
 */
function readSource(chunkText: unknown) {
  const compact = withoutWhitespace(asText(chunkText))
  const normalized = normalizePropName(compact)
  const chapters = new Map<string, string>()
  // Sections under the same title are joined, so a quotation from the second 第一回 is not lost when
  // the map already has that key.
  for (const { title, text } of compactSections(chunkText)) chapters.set(title, (chapters.get(title) ?? '') + text)
  return {
    names: (label: string) => normalized.includes(label),
    holds: (passage: string | undefined) => !!passage && compact.includes(withoutWhitespace(passage)),
    proves: (quote: EvidenceSnippet) => !!chapters.get(quote.chapterTitle)?.includes(withoutWhitespace(quote.snippet)),
  }
}

/** `entryLabels` are those of the catalogue entry that the prop claims to be; nothing when there is no such entry. */
function propGroundingErrors(prop: ExtractedProp, source: ReturnType<typeof readSource>, entryLabels?: string[]) {
  const { matchedPropId, identityEvidence, canonicalNameEvidence } = prop
  const label = normalizePropName(prop.name)
  const quotes = [...prop.evidence, ...prop.appearances]
  // A label 玉佩（半块） gives 玉佩 and 半块. Each part has to stand in the chunk, but not side by side.
  const nameParts = label.split(/[（()）]/).filter(Boolean)
  // A corrected name needs a catalogue entry, a stated identity and a passage of this chunk that
  // contains the new name itself.
  const provesRenaming =
    entryLabels &&
    identityEvidence &&
    source.holds(canonicalNameEvidence) &&
    normalizePropName(canonicalNameEvidence).includes(label)
  // All checks run, so a retry hears of every failing point at once. The length tests are needed
  // because `every` is true for an empty array: a prop without quotations would otherwise pass. A
  // name absent from the chunk is still accepted when the catalogue entry bears it.
  const errors = [
    !(quotes.length && quotes.every(source.proves)) && '证据及章节必须逐字来自当前正文的对应章节，不得编造或改写。',
    !(nameParts.length && (nameParts.every(source.names) || entryLabels?.includes(label))) &&
      '主名必须保留原文叫法；不得自造或改写专名。',
    matchedPropId &&
      !(entryLabels && source.holds(identityEvidence)) &&
      'matchedPropId 必须来自身份表，identityEvidence 必须逐字引用本段同物依据；无法确认请留空。',
    canonicalNameEvidence && !provesRenaming && '纠名必须引用原文明确专名的句子，并指向已有同一物件。',
    !prop.storyFunction && '缺少具体剧情功能，背景杂物应删除。',
  ]
  return errors.flatMap((error) => (error ? `${prop.name}：${error}` : []))
}

export function groundPropJson(result: PropExtractionResult, context: StepContext): PropExtractionResult {
  const source = readSource(context.chunkText)
  const catalog = recordList(context.knownPropCatalog)
  const props: ExtractedProp[] = []
  const issues: string[] = []
  for (const prop of result.props) {
    // The test for a truthy id keeps a catalogue entry without one from matching a prop that
    // claims none, since undefined equals undefined.
    const entry = catalog.find(({ id }) => id && id === prop.matchedPropId)
    const entryLabels = entry && [entry.name, ...asList(entry.aliases)].map(normalizePropName)
    const isKnown = (label: string) => source.names(label) || entryLabels?.includes(label)
    const errors = propGroundingErrors(prop, source, entryLabels)
    // A single error drops the prop. An unknown alias costs only the alias.
    if (errors.length) issues.push(...errors)
    else props.push({ ...prop, aliases: prop.aliases.filter((alias) => isKnown(normalizePropName(alias))) })
  }
  return withIssues({ ...result, props }, issues)
}

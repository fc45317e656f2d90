/*
 * Turns the text a model has answered into the record a page expects. JSON is tried first, with a
 * code fence around it removed. Only a fusion episode has a second way: its text is split into
 * labelled sections, and gaps are filled from the summary or the context.
 */
import { unmarkedLine } from '@shared/ai/reply-values'
import { firstClause, lastSentence } from '@shared/text/clauses'
import { asRecord, finiteNumber, isRecord, parseJson, scalarText, type UnknownRecord } from '@shared/values'

type Section = 'title' | 'conflict' | 'summary' | 'endingHook' | 'continuityLedger' | 'dialogueAnchors'

/** The first that fits counts. */
const SECTION_LABELS: [Section, RegExp][] = [
  ['title', /^标题$/],
  ['conflict', /^核心冲突$/],
  ['summary', /集纲|章纲|剧情大纲|摘要/],
  ['endingHook', /钩子/],
  ['continuityLedger', /连续性/],
  ['dialogueAnchors', /台词锚点|关键台词/],
]

const MAX_CONFLICT_LENGTH = 600
const MAX_ANCHORS = 6

function sectionsOf(text: string): (section: Section) => string {
  const sections = new Map<Section, string[]>()
  let open: string[] | undefined
  for (const line of text.split(/\r?\n/).map(unmarkedLine)) {
    // A heading may carry text on its own line: 【结尾钩子】：门开了 opens endingHook with 门开了. Other lines
    // join the open section, unknown headings included; those before the first known heading are
    // dropped.
    const [, label = '', rest = ''] = /^\s*【([^】]*)】[:：]?(.*)$/.exec(line) ?? []
    const [section] = SECTION_LABELS.find(([, pattern]) => pattern.test(label.trim())) ?? []
    if (section) {
      open = rest.trim() ? [rest.trim()] : []
      // A repeated heading starts its section afresh, so the last one counts.
      sections.set(section, open)
    } else open?.push(line)
  }
  return (section) => (sections.get(section) ?? []).join('\n').trim()
}

/**
 * Reads lines of mode, speaker and words. From 1. 原文|甲|别走|好吗 come original, 甲 and 别走｜好吗; further
 * bars belong to the words. Lines with fewer than three filled parts are skipped before the limit
 * is applied.
 */
function readAnchors(section: string): UnknownRecord[] {
  return section
    .split('\n')
    .flatMap((line) => {
      const parts = line.replace(/^\s*(?:[-*•]|\d+[.、)）])\s*/, '').split(/[|｜]/)
      const [mode = '', speaker, ...words] = parts.map((part) => part.trim()).filter(Boolean)
      if (words.length === 0) return []
      return { mode: /^(?:原文|original)$/i.test(mode) ? 'original' : 'adapted', speaker, text: words.join('｜') }
    })
    .slice(0, MAX_ANCHORS)
}

function readFusionEpisode(text: string, context: UnknownRecord): UnknownRecord | undefined {
  const textIn = sectionsOf(text)
  const summary = textIn('summary')
  // The summary is the one section that must be there. Conflict and ending hook can be drawn from
  // it.
  if (!summary) return undefined
  // The number is at least 1: a missing one or 0 gives 1, and 3 stays 3.
  const episodeNumber = Math.max(1, finiteNumber(context.episodeNumber) ?? 1)
  return {
    episode: {
      episodeNumber,
      title: textIn('title') || `第${episodeNumber}集：未命名`,
      wordTarget: scalarText(context.wordTarget) || (context.projectKind === 'novel' ? '3000' : '1000'),
      conflict: (textIn('conflict') || firstClause(summary)).slice(0, MAX_CONFLICT_LENGTH),
      summary,
      endingHook: textIn('endingHook') || lastSentence(summary),
      dialogueAnchors: readAnchors(textIn('dialogueAnchors')),
    },
    continuityLedger: textIn('continuityLedger'),
  }
}

/** The record that a page expects, out of the text that a model has answered. Nothing when there is none in it. */
export function parseStructuredTaskText(text: string, task: string | undefined, context: UnknownRecord): unknown {
  const bare = text
    .trim()
    .replace(/^```(?:json|text|markdown)?\s*/i, '')
    .replace(/\s*```$/, '')
  const parsed = parseJson(bare)
  // A bare number or string is valid JSON but no record, so it goes on as text.
  if (isRecord(parsed) || Array.isArray(parsed)) return parsed
  return task === 'short-drama-fusion-episode' ? readFusionEpisode(bare, context) : undefined
}

/** The text of a result that may be one, or a record around one. */
export function resultText(result: unknown): string | undefined {
  // An empty string counts as text; undefined means that there is none.
  return [result, asRecord(result).text].find((text) => typeof text === 'string')
}

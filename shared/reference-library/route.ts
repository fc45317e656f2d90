// Decides what kind of work a reference text is, and so how it is taken apart.
import { readScriptLine } from '@shared/screenplay/script-line'
import { withoutWhitespace } from '@shared/text/plain-text'
import { findUnitTitle } from '@shared/text/unit-titles'
import { isOneOf } from '@shared/values'
import {
  CONTRACT_VERSIONS,
  type ContractMetadata,
  type DeconstructionMode,
  isScriptKind,
  type PrimaryOutputs,
  REFERENCE_WORK_KINDS,
  type ReferenceWorkKind,
} from './contract'
import { EPISODE_HEADINGS } from './episode-outline'

export interface ReferenceRoute extends ContractMetadata {
  warnings: string[]
}

interface ReferenceRouteRequest {
  sourceText: string
  /** One of the work kinds; anything else leaves it to the text. */
  requestedWorkKind?: unknown
  /** "full-contract"; anything else is a light intake of the style. */
  deconstructionMode?: unknown
}

/** From this score on a text reads as a script. */
const SCRIPT_SCORE = 3
export const SURELY_SHORT = 15_000
export const LONGEST_SHORT = 20_000
const MARKER_SAMPLE_LENGTH = 120_000

const HEADING_ROOM = 24
const LONGEST_SCENE_HEADING = 60

const BLANKS = '[ \\t　]*'

/** Blanks may stand between the parts. */
function marker(flags: string, ...parts: string[]): RegExp {
  return new RegExp(parts.join(BLANKS), `gu${flags}`)
}

/** As a part of its own it would have blanks on both sides, and a line of nothing but blanks could be read in too many ways. */
const optional = (part: string, next: string) => `(?:${part}${BLANKS})?${next}`

type CountedMarkers = readonly [marker: RegExp, most: number][]

const COMMON_MARKERS: CountedMarkers = [
  [marker('', '△', '镜', '\\d+'), 3],
  [marker('i', '(?<![a-z\\d_])(?:OS|VO)', '[:：]'), 2],
  [marker('m', '^\\d+', '-', '\\d+', optional('[日夜晨晚]', '[内外].{0,24}$')), 3],
]
const MARKERS: CountedMarkers = [
  ...COMMON_MARKERS,
  [marker('', '第', '\\d+', '集'), 2],
  [marker('', '人物', '[:：]'), 1],
]
const PLOT_TEXT_MARKERS: CountedMarkers = [...COMMON_MARKERS, [EPISODE_HEADINGS, 2]]
/** Of a long script there is one on every page; the exception are plays, which have only their speakers. */
const STAGE_MARKS = [EPISODE_HEADINGS, marker('m', '^', '△'), marker('m', '^', '\\d+', '-', '\\d+', '[日夜晨晚内外]')]
const SPEAKER_LINE = marker(
  'm',
  '^[\\p{Script=Han}A-Za-z\\d·_ \\-]{1,18}(?:（[^）\\r\\n]{1,24}）)?',
  optional('(?:OS|VO)', '[:：]'),
)

function countUpTo(most: number, text: string, pattern: RegExp): number {
  let count = 0
  for (const _ of text.matchAll(pattern)) if (++count === most) break
  return count
}

const sumOf = (markers: CountedMarkers, text: string) =>
  markers.reduce((sum, [pattern, most]) => sum + countUpTo(most, text, pattern), 0)

/** From 0 to 13. */
export function countScreenplayMarkers(text: string): number {
  const speakerLines = countUpTo(3, text, SPEAKER_LINE)
  return sumOf(MARKERS, text) + (speakerLines === 3 ? 2 : Math.min(speakerLines, 1))
}

/** Also behind a few words: 正文 第12章 */
function headsChapter(line: string): boolean {
  const { unit = '集' } = findUnitTitle(line.slice(0, HEADING_ROOM)) ?? {}
  return unit !== '集'
}

/** A novel of a thousand pages has every mark somewhere: 他说：, 大人物：, a status panel or an episode that somebody watches. */
function isScriptThroughout(text: string): boolean {
  const start = Math.max(0, Math.floor((text.length - MARKER_SAMPLE_LENGTH) / 2))
  const sample = text.slice(start, start + MARKER_SAMPLE_LENGTH)
  const count = (pattern: RegExp) => countUpTo(Number.POSITIVE_INFINITY, sample, pattern)
  const marks = STAGE_MARKS.reduce((sum, pattern) => sum + count(pattern), 0)
  const chapters = sample.split('\n').filter(headsChapter).length
  return marks > Math.max(chapters, 2) || (chapters === 0 && count(SPEAKER_LINE) > count(/\S.*$/gm) / 3)
}

/** A novel may count in 集, too. */
const hasScenes = (text: string) =>
  text
    .slice(0, MARKER_SAMPLE_LENGTH)
    .split('\n')
    .some((line) => line.length <= LONGEST_SCENE_HEADING && readScriptLine(line).heading)

function readsAsScript(text: string): boolean {
  if (countScreenplayMarkers(text) < SCRIPT_SCORE && !(hasScreenplayMarkers(text) && hasScenes(text))) return false
  return withoutWhitespace(text).length <= LONGEST_SHORT || isScriptThroughout(text)
}

/**
 * Whether a work of unknown form reads as a script. Unlike the count above it wants episodes as headings, and takes
 * fewer than three speakers for a letter or a list.
 */
export function hasScreenplayMarkers(text: string): boolean {
  const sample = text.slice(0, MARKER_SAMPLE_LENGTH)
  const speakerScore = countUpTo(3, sample, SPEAKER_LINE) === 3 ? 2 : 0
  return sumOf(PLOT_TEXT_MARKERS, sample) + speakerScore >= SCRIPT_SCORE
}

const SCRIPT_OUTPUTS = [
  'rhythmIndex',
  'emotionModules',
  'styleProfile',
  'characterSystem',
  'beatUnits',
  'episodeMap',
] as const
const FULL_OUTPUTS: Record<ReferenceWorkKind, readonly string[]> = {
  'novel-long': [
    'rhythmIndex',
    'emotionModules',
    'styleProfile',
    'characterSystem',
    'settingSystem',
    'beatUnits',
    'report',
  ],
  'novel-short': ['report', 'beatUnits', 'emotionModules', 'styleProfile', 'structureCounts'],
  'short-drama': SCRIPT_OUTPUTS,
  screenplay: SCRIPT_OUTPUTS,
}

/** Before a full deconstruction has begun, only the text itself is there. */
export function resolveInitialPrimaryOutputs(workKind: ReferenceWorkKind, mode: DeconstructionMode): PrimaryOutputs {
  if (mode === 'quick-style') return { styleProfile: true, beatUnits: true, originalText: true }
  return { ...Object.fromEntries(FULL_OUTPUTS[workKind].map((output) => [output, false])), originalText: true }
}

function workKindByLength(length: number): Pick<ReferenceRoute, 'workKind' | 'warnings'> {
  if (length > LONGEST_SHORT) return { workKind: 'novel-long', warnings: [] }
  const isUnclear = length >= SURELY_SHORT
  const warning = `文本约 ${length} 字，处于短篇/长篇灰区；批量路由默认按短篇拆解。`
  return { workKind: 'novel-short', warnings: isUnclear ? [warning] : [] }
}

export function inferReferenceRoute(request: ReferenceRouteRequest): ReferenceRoute {
  const { sourceText, requestedWorkKind } = request
  const requested = isOneOf(requestedWorkKind, REFERENCE_WORK_KINDS) ? requestedWorkKind : undefined
  const isScript = isScriptKind(requested) || readsAsScript(sourceText)
  const { workKind, warnings } = requested
    ? { workKind: requested, warnings: [] }
    : isScript
      ? { workKind: 'short-drama' as const, warnings: [] }
      : workKindByLength(withoutWhitespace(sourceText).length)
  const deconstructionMode = request.deconstructionMode === 'full-contract' ? 'full-contract' : 'quick-style'
  return {
    sourceForm: isScript ? 'screenplay' : 'prose',
    workKind,
    deconstructionMode,
    contractVersion: CONTRACT_VERSIONS[workKind],
    contractStatus: deconstructionMode === 'full-contract' ? 'partial' : 'legacy',
    primaryOutputs: resolveInitialPrimaryOutputs(workKind, deconstructionMode),
    warnings,
  }
}

/** What a work is marked with when only its style was taken in. */
export function contractMetadataForQuickImport(sourceText: string): ContractMetadata {
  const { warnings: _, ...contract } = inferReferenceRoute({ sourceText })
  return contract
}

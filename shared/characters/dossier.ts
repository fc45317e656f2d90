import { toSimplified } from '@shared/text/script'
import { trimmedText } from '@shared/values'

export const CHARACTER_DOSSIER_HEADINGS = ['身份', '外貌', '性格', '能力', '说话方式'] as const
export const CHARACTER_DOSSIER_CONTRACT_MESSAGE =
  '人物 description 必须按顺序包含【身份】【外貌】【性格】【能力】【说话方式】五段，且每段都要有内容。'

const NOTHING_TO_SAY = '所选范围未交代。'
const OWN_WORDS_IN_TRADITIONAL = /【說話方式】|所選範圍未交代。/g
const LINE_START_HEADING = /^【([^】\n]+)】/m
const HEADING_WORDS = CHARACTER_DOSSIER_HEADINGS.join('|')
const DOSSIER_HEADING = new RegExp(`【(${HEADING_WORDS})】`)
/** 外貌：瘦, "## 外貌" or "**外貌**：瘦". */
const LABELLED_LINE = new RegExp(String.raw`^[ \t#*•\-\d.、]*(${HEADING_WORDS})\**[ \t]*(?:[:：]\**[ \t]*|$)`, 'gm')
const MIN_LABELS = 3

/** `heading` captures the word between the brackets. */
function splitSections(text: string, heading: RegExp): { preamble: string; sections: [string, string][] } {
  const [preamble = '', ...rest] = text.split(heading)
  const sections: [string, string][] = []
  for (let index = 0; index < rest.length; index += 2) sections.push([rest[index] ?? '', trimmedText(rest[index + 1])])
  return { preamble: preamble.trim(), sections }
}

/** All that a text says under each heading. What stands before the first one tells who it is. */
function textsByHeading(text: string): Map<string, string> {
  const { preamble, sections } = splitSections(text, DOSSIER_HEADING)
  const texts = new Map<string, string>()
  for (const [heading, part] of [['身份', preamble] as const, ...sections])
    texts.set(heading, [texts.get(heading), part].filter(Boolean).join('\n'))
  return texts
}

export function hasCompleteCharacterDossier(value: unknown): boolean {
  if (typeof value !== 'string') return false
  const { sections } = splitSections(value, LINE_START_HEADING)
  return (
    sections.length === CHARACTER_DOSSIER_HEADINGS.length &&
    sections.every(([heading, text], index) => heading === CHARACTER_DOSSIER_HEADINGS[index] && text !== '')
  )
}

/** Models write the five headings in their own way too. One or two such words may stand in any description. */
function withBracketedHeadings(text: string): string {
  const labels = new Set([...text.matchAll(LABELLED_LINE)].map(([, heading]) => heading))
  return labels.size < MIN_LABELS || DOSSIER_HEADING.test(text) ? text : text.replace(LABELLED_LINE, '【$1】')
}

interface CharacterDossierInput {
  description?: string
  role?: string
  appearance?: string
  personality?: string
  ability?: string
  speech?: string
}

/** Completes a description to the five sections; what it already says wins over the other fields. */
export function formatCharacterDossier(input: CharacterDossierInput): string {
  const description = withBracketedHeadings(
    trimmedText(input.description).replace(OWN_WORDS_IN_TRADITIONAL, (words) => toSimplified(words)),
  )
  if (CHARACTER_DOSSIER_HEADINGS.every((heading) => description.includes(`【${heading}】`))) return description

  const written = textsByHeading(description)
  const fallbacks = {
    身份: input.role,
    外貌: input.appearance,
    性格: input.personality,
    能力: input.ability,
    说话方式: input.speech,
  }
  return CHARACTER_DOSSIER_HEADINGS.map(
    (heading) => `【${heading}】${written.get(heading) || trimmedText(fallbacks[heading]) || NOTHING_TO_SAY}`,
  ).join('\n\n')
}

/** Also puts headings in order that are mixed up, repeated, empty or not at the start of a line. No text is lost. */
export function normalizeCharacterDossier(input: CharacterDossierInput): string {
  const formatted = formatCharacterDossier(input)
  if (hasCompleteCharacterDossier(formatted)) return formatted
  const written = textsByHeading(formatted)
  return CHARACTER_DOSSIER_HEADINGS.map((heading) => `【${heading}】${written.get(heading) || NOTHING_TO_SAY}`).join(
    '\n\n',
  )
}

/** What a dossier says of somebody's looks; any other description as it is, since it may say nothing else. */
export function looksIn(description: string): string {
  const text = withBracketedHeadings(description)
  if (!DOSSIER_HEADING.test(text)) return description
  const looks = textsByHeading(text).get('外貌') ?? ''
  return toSimplified(looks) === NOTHING_TO_SAY ? '' : looks
}

/** How somebody speaks, and the rest of what the description says. A section that says nothing is in neither. */
export function speechApart(description: string): { speech: string; others: string } {
  const text = description.replace(OWN_WORDS_IN_TRADITIONAL, (words) => toSimplified(words))
  const { 说话方式: speech = '', ...others } = Object.fromEntries(
    [...textsByHeading(withBracketedHeadings(text))].filter(([, told]) => told !== NOTHING_TO_SAY),
  )
  return { speech, others: Object.values(others).filter(Boolean).join('\n') }
}

/** For a place within another text, which may be a dossier itself. */
export const withoutDossierHeadings = (text: string) => text.replace(/^【([^】\n]+)】/gm, '$1：')

/** Of two accounts of one person the one that says more; of two dossiers, section by section. */
export function fullerCharacterDescription(held: string, other: string): string {
  const fuller = (a = '', b = '') => (a === NOTHING_TO_SAY || (b !== NOTHING_TO_SAY && b.length > a.length) ? b : a)
  if (!hasCompleteCharacterDossier(held) || !hasCompleteCharacterDossier(other)) return fuller(held, other)
  const others = new Map(splitSections(other, LINE_START_HEADING).sections)
  return splitSections(held, LINE_START_HEADING)
    .sections.map(([heading, text]) => `【${heading}】${fuller(text, others.get(heading))}`)
    .join('\n\n')
}

/** The dossier, with what was found in the sections that say nothing yet. Any other text stays as it is. */
export function completedDossier(held: string, found: string): string {
  if (!hasCompleteCharacterDossier(held) || !found.trim()) return held
  const texts = new Map(splitSections(normalizeCharacterDossier({ description: found }), LINE_START_HEADING).sections)
  return splitSections(held, LINE_START_HEADING)
    .sections.map(([heading, text]) => `【${heading}】${text === NOTHING_TO_SAY ? texts.get(heading) : text}`)
    .join('\n\n')
}

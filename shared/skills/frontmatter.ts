// The head of a SKILL.md. It looks like YAML but is read line by line, and its indents are exact.
import { dropUndefined, finiteNumber, trimmedList, type UnknownRecord } from '@shared/values'
import type { SkillDefinition, SkillReferenceRule } from './types'

type SkillOverrides = Partial<Pick<SkillDefinition, 'compatibility' | 'compatibilityNote' | 'enabled'>>

/**
 * A text field that is not written is an empty string, not undefined.
 */
export interface SkillFrontmatter {
  name: string
  version: string
  description: string
  source: string
  /** As written, not yet checked. */
  manifest: UnknownRecord
  references: SkillReferenceRule[]
  overrides: SkillOverrides
}

// Editors on Windows put a byte order mark in front.
const FRONT_MATTER = /^\uFEFF?---[ \t]*\r?\n((?:[^\n]*\n)*?)---[^\n]*\n?/
/**
 * Matches at any indent, so the source is found at the top level or under metadata.
 */
const SOURCE_LINE = /^\s*source:(.*)/

/** The body of a SKILL.md. */
export function stripSkillFrontmatter(text: string): string {
  return text.replace(FRONT_MATTER, '')
}

/** The whole SKILL.md, but for where it came from. */
export function withoutSourceLines(text: string): string {
  // Just the head goes through the callback, so a source: line in the body survives.
  return text.replace(FRONT_MATTER, (head) => {
    const kept: string[] = []
    for (const line of head.split('\n')) {
      // Removing a source line also takes the blank lines kept right above it, so no gap stays
      // behind.
      if (!SOURCE_LINE.test(line)) kept.push(line)
      else while (kept.at(-1)?.trim() === '') kept.pop()
    }
    return kept.join('\n')
  })
}

export function parseSkillFrontmatter(text: string): SkillFrontmatter {
  // Without front matter there are no lines, and the readers below give empty values instead of
  // failing.
  const lines = FRONT_MATTER.exec(text)?.[1]?.split(/\r?\n/) ?? []
  const fields = topLevelFields(lines)
  const manifest = parseManifestBlock(lines)
  const { compatibility, compatibilityNote, enabled } = manifest
  return {
    name: scalar(fields.get('name')?.value),
    version: scalar(fields.get('version')?.value) || metadataVersion(fields.get('metadata')),
    description: description(fields.get('description')),
    source: scalar(firstCapture(lines, SOURCE_LINE)),
    manifest,
    references: parseReferenceRules(lines),
    overrides: dropUndefined<SkillOverrides>({
      compatibility: typeof compatibility === 'string' ? compatibility : undefined,
      compatibilityNote: typeof compatibilityNote === 'string' ? compatibilityNote : undefined,
      enabled: typeof enabled === 'boolean' ? enabled : undefined,
    }),
  }
}

/**
 * Strips one pair of quotes of the same kind; a lone or mismatched quote stays.
 */
function scalar(value = ''): string {
  return value.trim().replace(/^(["'])(.*)\1$/, '$2')
}

function firstCapture(lines: string[], pattern: RegExp): string | undefined {
  return lines.find((line) => pattern.test(line))?.match(pattern)?.[1]
}

/** The lines after `start`, up to the first that matches `end`. */
function blockAfter(lines: string[], start: number, end: RegExp): string[] {
  // A start of -1 means the key was not found. Going on would slice from 0 and take the whole head
  // for its block.
  if (start < 0) return []
  const rest = lines.slice(start + 1)
  const length = rest.findIndex((line) => end.test(line))
  return length < 0 ? rest : rest.slice(0, length)
}

interface Field {
  value: string
  children: string[]
}

function topLevelFields(lines: string[]): Map<string, Field> {
  const fields = new Map<string, Field>()
  lines.forEach((line, index) => {
    const [, key, value = ''] = /^([\w-]+):(.*)/.exec(line) ?? []
    // A repeated key keeps its last value. Blank lines do not end the children, since the end
    // pattern needs a visible character in the first column.
    if (key) fields.set(key, { value: value.trim(), children: blockAfter(lines, index, /^\S/) })
  })
  return fields
}

/**
 * The fallback when there is no top-level version. It needs nothing after the colon of metadata
 * and exactly two spaces before version.
 */
function metadataVersion(field: Field | undefined): string {
  return field?.value === '' ? scalar(firstCapture(field.children, /^ {2}version:(.*)/)) : ''
}

/**
 * Both > and | are folded: the lines are trimmed and joined by single spaces, so a literal block
 * loses its line breaks too.
 */
function description(field: Field | undefined): string {
  if (!field || !/^[|>][+-]?$/.test(field.value)) return scalar(field?.value)
  return trimmedList(field.children).join(' ')
}

/**
 * Reads keys behind exactly two characters of whitespace and skips deeper ones. Under references
 * it gathers plain strings such as "file: references/opening.md"; the usable rules come from
 * parseReferenceRules.
 */
function parseManifestBlock(lines: string[]): UnknownRecord {
  const start = lines.findIndex((line) => /^manifest:\s*$/.test(line))
  const values = new Map<string, unknown>()
  let openList: string[] | undefined
  for (const line of blockAfter(lines, start, /^[A-Za-z]/)) {
    const [, key, value = ''] = /^\s{2}(\w+):(.*)/.exec(line) ?? []
    if (key) {
      // A key with nothing after its colon opens a list. The array is stored at once and later
      // items are pushed into that same array. A key with a value closes it, so items that follow
      // are dropped.
      openList = value.trim() ? undefined : []
      values.set(key, openList ?? manifestValue(value.trim()))
      continue
    }
    const item = scalar(/^ {4,}-(.*)/.exec(line)?.[1])
    if (item) openList?.push(item)
  }
  return Object.fromEntries(values)
}

/**
 * [draft, , "outline"] gives draft and outline. Just the lowercase words true and false become
 * booleans; yes stays a string and fails the type checks later on.
 */
function manifestValue(value: string): unknown {
  if (value.startsWith('[') && value.endsWith(']')) {
    return value
      .slice(1, -1)
      .split(',')
      .map((item) => scalar(item))
      .filter(Boolean)
  }
  if (value === 'true' || value === 'false') return value === 'true'
  return finiteNumber(value) ?? scalar(value)
}

function parseReferenceRules(lines: string[]): SkillReferenceRule[] {
  const start = lines.findIndex((line) => /^ {2}references:\s*$/.test(line))
  const rules: SkillReferenceRule[] = []
  for (const line of blockAfter(lines, start, /^ {2}\w+:/)) {
    const file = /^ {4}-\s*file:(.*)/.exec(line)?.[1]
    const rule = rules.at(-1)
    // A reference without a file is pushed as well, so that the condition lines under it attach to
    // it and not to the rule before. The filter at the end then removes both together.
    if (file !== undefined) rules.push({ file: scalar(file) })
    else if (rule) readCondition(rule, line)
  }
  return rules.filter((rule) => rule.file)
}

/**
 * The loadWhen line creates the object that later keys fill, so a condition key without one above
 * it is ignored.
 */
function readCondition(rule: SkillReferenceRule, line: string): void {
  if (/^ {6}loadWhen:/.test(line)) rule.loadWhen = {}
  const [, key, written] = /^ {8}(\w+):(.*)/.exec(line) ?? []
  const value = scalar(written)
  if (!rule.loadWhen || !value) return
  if (key === 'task' || key === 'stageId') rule.loadWhen[key] = value
  // Digits only: 3.5 or -1 leaves the limit unset.
  if (key === 'chapterIndexMax' && /^\d+$/.test(value)) rule.loadWhen.chapterIndexMax = Number(value)
}

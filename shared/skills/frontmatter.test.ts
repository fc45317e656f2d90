/*
 * Checks how the head of a SKILL.md becomes a manifest and how conditions decide which references
 * load. The larger cases run text through parseSkillFrontmatter and then buildFullManifest, with
 * inferSkillMeta supplying the fallback, so a failure can lie in any of the three. Guessing and
 * routing also have tables of their own.
 */
import { expect, it } from 'vitest'
import { parseSkillFrontmatter, stripSkillFrontmatter, withoutSourceLines } from './frontmatter'
import { buildFullManifest, inferSkillMeta, shouldLoadReference } from './manifest'

/**
 * Full of traps for a line reader: blank lines inside blocks, an empty list item, a reference
 * without a file, a second priority under license, and source: and --- in the body.
 */
const FULL = `---
name: "短剧主笔"
description: >
  第一行

  第二行
metadata:
  version: 2.1.0

  source: private-notes
manifest:
  category: polish
  tasks:
    - chapter-audit
    - 'chapter-repair'
  stages: [draft, , "outline"]
  references:
    - file: references/opening.md
      loadWhen:
        task: chapter-first-draft
        chapterIndexMax: 3
    - file:
      loadWhen:
        stageId: draft
    - file: references/always.md
  priority: 7.5
  required: true
  family: novel
  invocationMode: explicit-only
  enabled: false
  compatibility: partial
license:
  priority: 1
---
正文
source: 留在正文里
---
结尾`

/**
 * The id deslop makes the guess polish with priority 5 and its own triggers, which show up where a
 * text gives no valid value.
 */
const manifestOf = (text: string) => buildFullManifest(parseSkillFrontmatter(text), inferSkillMeta('deslop', ''))

it.each([
  ['LF', FULL],
  ['CRLF and a byte order mark', `\uFEFF${FULL.replaceAll('\n', '\r\n')}`],
])('reads a whole front matter with %s', (_, text) => {
  expect(parseSkillFrontmatter(text)).toMatchObject({
    name: '短剧主笔',
    version: '2.1.0',
    description: '第一行 第二行',
    source: 'private-notes',
    overrides: { enabled: false, compatibility: 'partial' },
  })
  // The triggers are guessed, as the text has none. The priority is 7.5 and not 1, because the
  // manifest block ends at license.
  expect(manifestOf(text)).toEqual({
    category: 'polish',
    tasks: ['chapter-audit', 'chapter-repair'],
    stages: ['draft', 'outline'],
    triggers: ['润色', '去AI味', '降低AI感'],
    priority: 7.5,
    references: [
      { file: 'references/opening.md', loadWhen: { task: 'chapter-first-draft', chapterIndexMax: 3 } },
      { file: 'references/always.md' },
    ],
    required: true,
    family: 'novel',
    invocationMode: 'explicit-only',
  })
  expect(stripSkillFrontmatter(text)).toMatch(/^正文\s+source: 留在正文里\s+---\s+结尾$/)
  // The blank line above the source line goes with it, while the source: line in the body stays.
  expect(withoutSourceLines(text)).toBe(text.replace(/\r?\n\r?\n {2}source: private-notes/, ''))
})

// Each line fails for its own reason, such as a bare word where a list is due, a priority outside
// 0 to 10, yes instead of true, or a key indented by three spaces instead of two.
it.each([
  'tasks: chapter-audit',
  'tasks: []',
  'priority: 11',
  'priority: -1',
  'required: yes',
  'category: other',
  'invocationMode: manual',
  ' priority: 9',
])('falls back to the guess for "%s"', (line) => {
  expect(manifestOf(`---\nmanifest:\n  ${line}\n---\n`)).toEqual(manifestOf(''))
})

it('knows a front matter only at the very start, and prefers the top-level version', () => {
  const late = '\n---\nname: x\n---\n正文'
  expect(parseSkillFrontmatter(late).name).toBe('')
  expect(stripSkillFrontmatter(late)).toBe(late)
  expect(stripSkillFrontmatter('---\n---\n甲\n---\n乙')).toBe('甲\n---\n乙')
  expect(parseSkillFrontmatter('---\nversion: 1\nmetadata:\n  version: 2\n---').version).toBe('1')
})

// The two browser-cdp rows show that order matters: 排行 in the description hits the scan row before
// the browser row is tried.
it.each([
  ['Rank-Scan', '', 'market', true, 'native'],
  ['notes', '去掉AI味', 'polish', true, 'native'],
  ['browser-cdp', '', 'tool', false, 'external-only'],
  ['browser-cdp', '抓取排行', 'market', true, 'native'],
  ['notes', '', 'writing', false, 'partial'],
])('guesses what %s (%s) is for', (id, description, category, enabled, compatibility) => {
  expect(inferSkillMeta(id, description)).toMatchObject({ category, enabled, compatibility })
})

// Index 0 is a real index, a numeric string is converted, and a missing index fails a limit.
it.each([
  [{ chapterIndexMax: 3 }, { chapterIndex: 0 }, true],
  [{ chapterIndexMax: 3 }, { chapterIndex: '3' }, true],
  [{ chapterIndexMax: 3 }, { chapterIndex: 4 }, false],
  [{ chapterIndexMax: 3 }, {}, false],
  [{ task: 'chapter-audit', stageId: 'draft' }, { stageId: ' draft ' }, true],
  [{ task: 'chapter-audit', stageId: 'draft' }, {}, false],
  [{ task: 'chapter-memo' }, {}, false],
])('routes a reference with %j for %j: %s', (condition, context, loads) => {
  expect(shouldLoadReference(condition, { task: 'chapter-audit', context })).toBe(loads)
})

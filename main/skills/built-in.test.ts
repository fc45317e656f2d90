import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { WORN_WORDS } from '@main/ai/tasks/writing/prose-craft'
import { resourcePath } from '@main/support/installation'
import { type AiTaskKind, isAiTaskKind, RANGE_REVIEW_CACHE_TASKS } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { resolveDeterministicReport } from '@shared/short-drama/episode-report'
import { resolveGenreQualityProfile } from '@shared/short-drama/genre-recognition'
import { computeScore } from '@shared/skills/score'
import { selectSkills } from '@shared/skills/selection'
import { expect, it } from 'vitest'
import { scanSkillDefinitionsUnderRoot } from './loader'
import { loadSkillReferenceFile, loadSkillReferences } from './package-files'
import { buildPromptInput } from './prompt-input'

const DRAMA = 'short-drama-main'
const LONG = 'story-long-write'
const SHORT = 'story-short-write'

const catalogue = await scanSkillDefinitionsUnderRoot(resourcePath('skills'), 'builtin')
const builtIn = (id: string) => catalogue.find((skill) => skill.id === id)!

/** The references that each selected skill brings, by their bare names. */
async function mounted(task: AiTaskKind, context: AiTaskContext) {
  const request = { task, context }
  const result: Record<string, string[]> = {}
  for (const { skill } of selectSkills(catalogue, request)) {
    const references = await loadSkillReferences(skill, request)
    result[skill.id] = references.map(({ file }) => file.replace(/^references\/|\.md$/g, ''))
  }
  return result
}

// The loader passes over a broken manifest, a missing file and a misspelt task without a word.
it.each([DRAMA, LONG, SHORT])('%s routes exactly the files it has, to tasks that exist', (id) => {
  const { manifest, rootDir, compatibility } = builtIn(id)
  const files = readdirSync(join(rootDir, 'references')).map((name) => `references/${name}`)
  const tasks = [...manifest.tasks, ...manifest.references.map(({ loadWhen }) => loadWhen?.task)]

  expect(compatibility).toBe('native')
  expect(new Set(manifest.references.map(({ file }) => file))).toEqual(new Set(files))
  expect(tasks.filter((task) => !isAiTaskKind(task))).toEqual([])
})

const drama = { projectKind: 'short-drama' }
const novel = { projectKind: 'novel' }
const EPISODE_CRAFT = ['episode-quality-gate', 'dialogue-rules', 'villain-design']

it.each<[AiTaskKind, AiTaskContext, Record<string, string[]>]>([
  [
    'short-drama-episode-draft',
    { ...drama, chapterIndex: 1, projectSkills: [{ id: LONG }, { id: SHORT }] },
    { [DRAMA]: [...EPISODE_CRAFT, 'sample-episode', 'first-episodes'] },
  ],
  ['short-drama-audit', drama, { [DRAMA]: ['review-standards', ...EPISODE_CRAFT] }],
  ['short-drama-repair', drama, { [DRAMA]: EPISODE_CRAFT }],
  ['outline-item', drama, { [DRAMA]: ['series-structure'] }],
  ['outline-item', novel, { [LONG]: ['outline-and-threads'] }],
  ['chapter-first-draft', { ...novel, chapterIndex: 3 }, { [LONG]: ['prose-craft', 'first-chapters'] }],
  ['chapter-first-draft', { ...novel, chapterIndex: 4 }, { [LONG]: ['prose-craft'] }],
  [
    'chapter-first-draft',
    { ...novel, projectSkills: [{ id: SHORT }, { id: LONG, enabled: false }] },
    { [SHORT]: ['reversal-and-clues'] },
  ],
  [
    'story-opening',
    { ...novel, projectNovelLength: 'long', forcedSkillIds: [LONG] },
    { [LONG]: ['opening-flow', 'outline-and-threads', 'characters-and-world'] },
  ],
  [
    'story-opening',
    { ...novel, projectNovelLength: 'short', forcedSkillIds: [SHORT] },
    { [SHORT]: ['reversal-and-clues', 'section-outline'] },
  ],
  ['fulltext-prop-extract', drama, {}],
  ['reference-style-chunk', novel, { 'story-long-analyze': [] }],
  ['reference-deconstruct', { requestedWorkKind: 'novel-long' }, { 'story-long-analyze': [] }],
  ['reference-deconstruct', { requestedWorkKind: 'short-drama' }, {}],
  ['story-opening', { ...novel, stageId: 'reference', userPrompt: '拆书' }, {}],
  [
    'chapter-first-draft',
    { ...novel, chapterIndex: 4, stageId: 'draft', chapterSummary: '菜市场里，排行老三的他', userPrompt: '去AI味' },
    { [LONG]: ['prose-craft'] },
  ],
  ['global-assistant', { ...novel, userPrompt: '帮我扫榜' }, { 'story-long-scan': [], 'story-short-scan': [] }],
])('mounts the fitting skill for %s with %j', async (task, context, expected) => {
  expect(await mounted(task, context)).toEqual(expected)
})

it('gives all range specialties the same files, as they share a cached prompt prefix', async () => {
  for (const task of RANGE_REVIEW_CACHE_TASKS) {
    expect(await mounted(task, drama)).toEqual({
      [DRAMA]: ['review-standards', 'review-scope', 'episode-quality-gate', 'villain-design'],
    })
  }
})

it('shows the model a sample episode that passes our own checks', async () => {
  const text = await loadSkillReferenceFile(builtIn(DRAMA), 'references/sample-episode.md')
  const script = /```text\n([^`]+)```/.exec(text)?.[1] ?? ''
  expect(resolveDeterministicReport({}, script, resolveGenreQualityProfile()).issues).toEqual([])
})

it('has no reference that a task would get cut short', async () => {
  for (const skill of catalogue) {
    for (const task of skill.manifest.tasks.filter(isAiTaskKind)) {
      const request = { task, context: { chapterIndex: 1 } }
      const referenceContents = await loadSkillReferences(skill, request)
      const picked = {
        ...skill,
        referenceContents,
        score: 1,
        scoreBreakdown: computeScore(skill, request),
        availableReferenceCount: 0,
        linkedReferenceCount: 0,
      }
      const { skillsBlock } = buildPromptInput(request, [picked], undefined, { defaultCapabilities: [] })
      const cut = referenceContents.filter(({ content }) => !skillsBlock.includes(content))
      expect(
        cut.map(({ file }) => file),
        task,
      ).toEqual([])
    }
  }
})

it('forbids the same worn words as the prompts', () => {
  expect(builtIn(LONG).content).toContain(WORN_WORDS)
})

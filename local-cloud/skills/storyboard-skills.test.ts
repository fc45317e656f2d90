// A model copies the examples of its skill. Whatever they get wrong would be wrong in every storyboard.
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { parseStoryboardBlockingMap } from '@shared/storyboard/blocking-map'
import { STORYBOARD_GENRE_IDS, STORYBOARD_ROUTE_IDS } from '@shared/storyboard/catalog'
import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { inspectCompleteFenweiResumableDocument } from '@shared/storyboard/fenwei-batches'
import { storyboardOptionsToContext } from '@shared/storyboard/options'
import { DIRECTOR_PRESETS } from '@shared/storyboard/presets/built-in'
import {
  projectStoryboardFocusedBatchReference,
  projectStoryboardFocusedPlanReference,
  projectStoryboardReviewReference,
} from '@shared/storyboard/routing/project'
import { storyboardSelectedReferences } from '@shared/storyboard/routing/select'
import { parseStoryboardRouting } from '@shared/storyboard/routing/table'
import { extractScreenplayDialogue } from '@shared/storyboard/screenplay-dialogue'
import { splitStoryboardVideoBlocks } from '@shared/storyboard/segments'
import { AUTO_STORYBOARD_SKILL_ID, SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { collectStoryboardStaticIssues } from '@shared/storyboard/static-check'
import { inspectCompleteFineStoryboardDocument, inspectCompleteShotlistDocument } from '@shared/storyboard/unit-batches'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { describe, expect, it } from 'vitest'

/**
 * The slash at the end matters: without it a relative URL would replace the folder's name, and
 * SKILL.md would be sought directly in packages/.
 */
const packageUrl = (skillId: string) => new URL(`packages/${skillId}/`, import.meta.url)
const read = (skillId: string, file = 'SKILL.md') => readFileSync(new URL(file, packageUrl(skillId)), 'utf8')

/** The fenced examples of a file, one after the other. */
const exampleOf = (text: string) =>
  [...text.matchAll(/^```\w+\n([\s\S]*?)^```$/gm)].map(([, example]) => example).join('\n')

/**
 * Compiles an example as production would and fails the calling test on any warning, so callers
 * need to check only the units.
 */
function compile(skillId: string, contentText: string) {
  const { units, ...rest } = compileScriptSplitProductionDocument({
    documentId: 'example',
    sourceHash: 'hash',
    skillId,
    contentText,
  })
  // An empty array matches only an empty array here, so a single warning fails.
  expect(rest).toMatchObject({ warnings: [], requiresManualReview: false })
  return units
}

// Each row names a skill, the check for its own document format, and the fields that its second
// unit must show after compiling.
it.each([
  ['fine-storyboard-v1', inspectCompleteFineStoryboardDocument, { internalShotCount: 3, continuityHint: 'continue' }],
  ['industrial-shotlist-seedance-v1', inspectCompleteShotlistDocument, { shotlist: { warnings: [] } }],
  ['fenwei-fenjing', inspectCompleteFenweiResumableDocument, { durationHintSec: 12, continuityHint: 'continue' }],
])('the example of %s is complete and can be produced', (skillId, inspect, secondUnit) => {
  // All fences of the file are joined, so an example may be split over several of them.
  const example = exampleOf(read(skillId))
  expect(inspect(example, [1, 2], true)).toMatchObject({ valid: true, errors: [] })
  const units = compile(skillId, example)
  // The array must have exactly two units. The empty object accepts any first one.
  expect(units).toMatchObject([{}, secondUnit])
  // The last unit is where closing notes about checks, coverage or the final batch could stick to
  // the prompt.
  expect(units[1]?.submissionPrompt).not.toMatch(/终检|覆盖|最后一批/)
  const names = units[0]?.assetMentions.map(({ rawName }) => rawName)
  // The order counts as well as the names.
  expect(names).toEqual(['林晚', '周屿', '旧书店', '怀表'])
})

it('the example of the automatic storyboard passes every rule and can be produced', () => {
  const example = exampleOf(read(AUTO_STORYBOARD_SKILL_ID, 'references/output-contract.md'))
  // The options must fit the example: one segment of 30 seconds, the same length that the compiled
  // unit has to show below.
  expect(collectStoryboardStaticIssues(example, { duration: '30', segmentCount: 1 })).toEqual([])
  expect(parseStoryboardBlockingMap(splitStoryboardVideoBlocks(example)[0]?.block).characters).toHaveLength(2)
  const [unit] = compile(AUTO_STORYBOARD_SKILL_ID, example)
  expect(unit).toMatchObject({ durationHintSec: 30, internalShotCount: 10 })
  // [\s\S]* also crosses line breaks, which a dot would not. The three parts must therefore stand
  // in this order, with anything between them.
  expect(unit?.submissionPrompt).toMatch(/画幅：9:16 竖屏[\s\S]*固定状态：全片：雨夜[\s\S]*固定状态：怀表：停走/)
})

it('the example of the director script is a screenplay', () => {
  const turns = extractScreenplayDialogue(exampleOf(read('director-script-short-drama')))
  // Three turns in this order: a line that is not recognized, or is given to another speaker,
  // changes the list.
  expect(turns.map(({ speaker }) => speaker)).toEqual(['周屿', '林晚', '周屿'])
})

describe('the references of the automatic storyboard', () => {
  // Read while the tests are being collected, so a table that cannot be parsed stops this file
  // before its tests run.
  const routing = parseStoryboardRouting(read(AUTO_STORYBOARD_SKILL_ID, 'storyboard-routing.json'))
  // Walks the table to any depth and takes each string as a path. Other values add nothing: {
  // version: 5, a: 'x.md', b: ['y.md'] } gives x.md and y.md.
  const filesOf = (routes: unknown): string[] =>
    typeof routes === 'string' ? [routes] : Object.values(Object(routes)).flatMap(filesOf)

  it('there is one for every option, and none beside them', () => {
    const folder = fileURLToPath(packageUrl(AUTO_STORYBOARD_SKILL_ID))
    const present = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    // Both lists are sorted and compared whole. A file without a route fails, and so does a route
    // without a file or a path that is named twice.
    expect(filesOf(routing).sort()).toEqual(
      present.filter((path) => /^(?:references|modules)\/.*\.md$/.test(path)).sort(),
    )
    // Each id of the catalog needs an entry, whatever that holds. The genre none is left out, so
    // it needs no entry.
    expect(routing).toMatchObject({
      version: 5,
      genres: Object.fromEntries(STORYBOARD_GENRE_IDS.flatMap((id) => (id === 'none' ? [] : [[id, {}]]))),
      modules: Object.fromEntries(STORYBOARD_ROUTE_IDS.map((id) => [id, {}])),
    })
  })

  it.each(DIRECTOR_PRESETS)(
    'with $label a model with 32k tokens can still use them',
    ({ genre, modules, ...preset }) => {
      // The preset comes last, so its own values replace these defaults.
      const options = {
        sourceMode: 'novel',
        dialogueMode: 'verbatim',
        duration: '30',
        segmentCount: 5,
        ...preset,
      } as const
      // Both switches are set after the options, so they are on for every preset. Genre and
      // modules go in separately, through the creative configuration.
      const { files } = storyboardSelectedReferences(
        {
          task: SCRIPT_SPLIT_TASK,
          context: storyboardOptionsToContext({
            ...options,
            wuxiEnabled: true,
            contentReviewEnabled: true,
            creative: normalizeStoryboardCreativeConfig({ genre, modules }),
          }),
        },
        routing,
      )
      // Lengths count UTF-16 units, not tokens or bytes. SKILL.md is added because the selection
      // lists only the references.
      const lengths = ['SKILL.md', ...files].map((path) => read(AUTO_STORYBOARD_SKILL_ID, path).length)
      // The limit holds for the sum of all files, and exactly 16,000 already fails. The sum needs
      // no start value, as SKILL.md is always in the list.
      expect(lengths.reduce((sum, length) => sum + length)).toBeLessThan(16_000)
    },
  )

  // A heading with another title would stay in, and no one would notice.
  it.each([
    ['novel-input', 4, 3, 2],
    ['novel-input-continuity', 2, 2, 2],
    ['production-workflow', 1, 2, 6],
    ['output-contract', 0, 2, 5],
    ['golden-example-structure', 0, 5, 0],
    ['modules/mind-read', 1, 0, 0],
    ['aspect-ratio-9x16', 1, 0, 0],
  ])('%s loses what a phase has no use for', (name, ...omitted) => {
    const file = `references/${name}.md`
    const text = read(AUTO_STORYBOARD_SKILL_ID, file)
    // The order is that of the numbers in the table: review, plan, then a batch that is not the
    // last. For novel-input they omit 4, 3 and 2 sections.
    const projections = [
      projectStoryboardReviewReference(file, text),
      projectStoryboardFocusedPlanReference(file, text),
      projectStoryboardFocusedBatchReference(file, text, { isFinalBatch: false }),
    ]
    expect(projections.map(({ omittedSections }) => omittedSections.length)).toEqual(omitted)
  })
})

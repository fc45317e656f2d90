// A model copies the examples of its skill. Whatever they get wrong would be wrong in every storyboard.
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { parseStoryboardBlockingMap } from '@shared/storyboard/blocking-map'
import { STORYBOARD_GENRE_IDS, STORYBOARD_ROUTE_IDS } from '@shared/storyboard/catalog'
import { inspectCompleteFenweiResumableDocument } from '@shared/storyboard/fenwei-batches'
import { extractScreenplayDialogue } from '@shared/storyboard/screenplay-dialogue'
import { splitStoryboardVideoBlocks } from '@shared/storyboard/segments'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { collectStoryboardStaticIssues } from '@shared/storyboard/static-check'
import { inspectCompleteFineStoryboardDocument, inspectCompleteShotlistDocument } from '@shared/storyboard/unit-batches'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import { expect, it } from 'vitest'

const packageUrl = (skillId: string) => new URL(`packages/${skillId}/`, import.meta.url)
const read = (skillId: string, file = 'SKILL.md') => readFileSync(new URL(file, packageUrl(skillId)), 'utf8')

/** The fenced examples of a file, one after the other. */
const exampleOf = (text: string) =>
  [...text.matchAll(/^```\w+\n([\s\S]*?)^```$/gm)].map(([, example]) => example).join('\n')

function compile(skillId: string, contentText: string) {
  const { units, ...rest } = compileScriptSplitProductionDocument({
    documentId: 'example',
    sourceHash: 'hash',
    skillId,
    contentText,
  })
  expect(rest).toMatchObject({ warnings: [], requiresManualReview: false })
  return units
}

it.each([
  ['fine-storyboard-v1', inspectCompleteFineStoryboardDocument, { internalShotCount: 3, continuityHint: 'continue' }],
  ['industrial-shotlist-seedance-v1', inspectCompleteShotlistDocument, { shotlist: { warnings: [] } }],
  ['fenwei-fenjing', inspectCompleteFenweiResumableDocument, { durationHintSec: 12, continuityHint: 'continue' }],
])('the example of %s is complete and can be produced', (skillId, inspect, secondUnit) => {
  const example = exampleOf(read(skillId))
  expect(inspect(example, [1, 2], true)).toMatchObject({ valid: true, errors: [] })
  const units = compile(skillId, example)
  expect(units).toMatchObject([{}, secondUnit])
  const names = units[0]?.assetMentions.map(({ rawName }) => rawName)
  expect(names).toEqual(['林晚', '周屿', '旧书店', '怀表'])
})

it('the example of the automatic storyboard passes every rule and can be produced', () => {
  const example = exampleOf(read(AUTO_STORYBOARD_SKILL_ID, 'references/output-contract.md'))
  expect(collectStoryboardStaticIssues(example, { duration: '30', segmentCount: 1 })).toEqual([])
  expect(parseStoryboardBlockingMap(splitStoryboardVideoBlocks(example)[0]?.block).characters).toHaveLength(2)
  const [unit] = compile(AUTO_STORYBOARD_SKILL_ID, example)
  expect(unit).toMatchObject({ durationHintSec: 30, internalShotCount: 10 })
  expect(unit?.submissionPrompt).toMatch(/画幅：9:16 竖屏[\s\S]*固定状态：全片：雨夜[\s\S]*固定状态：怀表：停走/)
})

it('the example of the director script is a screenplay', () => {
  const turns = extractScreenplayDialogue(exampleOf(read('director-script-short-drama')))
  expect(turns.map(({ speaker }) => speaker)).toEqual(['周屿', '林晚', '周屿'])
})

it('the automatic storyboard has a reference for every option, and none beside them', () => {
  const routing = JSON.parse(read(AUTO_STORYBOARD_SKILL_ID, 'storyboard-routing.json'))
  expect(Object.keys(routing.genres)).toEqual(STORYBOARD_GENRE_IDS.filter((id) => id !== 'none'))
  expect(Object.keys(routing.modules)).toEqual(STORYBOARD_ROUTE_IDS)

  const filesOf = (routes: unknown): string[] =>
    typeof routes === 'string' ? [routes] : Object.values(Object(routes)).flatMap(filesOf)
  const present = readdirSync(fileURLToPath(packageUrl(AUTO_STORYBOARD_SKILL_ID)), {
    recursive: true,
    encoding: 'utf8',
  })
  const references = present.filter((path) => /^(?:references|modules)\/.*\.md$/.test(path))
  expect(filesOf(routing).sort()).toEqual(references.sort())

  // With five modules, a genre and every other dimension, a model with 32k tokens can still use it.
  const base = [...routing.common, ...routing.source.novel, ...routing.performance.native]
  const rest = references
    .filter((path) => !base.includes(path))
    .map((path) => read(AUTO_STORYBOARD_SKILL_ID, path).length)
  const longest = rest.sort((a, b) => b - a).slice(0, 14)
  const baseLengths = ['SKILL.md', ...base].map((path) => read(AUTO_STORYBOARD_SKILL_ID, path).length)
  expect([...baseLengths, ...longest].reduce((sum, length) => sum + length)).toBeLessThan(16_000)
})

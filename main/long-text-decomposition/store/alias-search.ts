// A gap fill reads further chapters when its target turns out to have other names.
import { isFormOfAddress } from '@shared/characters/aliases'
import type { LongTextUnitSpec } from '@shared/long-text-decomposition/records'
import {
  locateTargetedAssetSource,
  MAX_TARGET_NAME_LENGTH,
  parseTargetedAssetRequest,
} from '@shared/long-text-decomposition/targeted-asset'
import { uniqueTrimmedList } from '@shared/values'
import type { LongTextStoreInput } from './api'
import type { Store } from './context'
import { block } from './control'
import { chapterName, planReading } from './reading-plan'
import { summary } from './records'
import { findJob, modelsOf } from './rows'
import type { JobRow } from './schema'
import { chaptersOfChunks, readChapters, storeChunk } from './source'
import { insertUnits } from './units'

const MAX_EXPANSIONS = 2
/** So many more are read in all without a question, and always as many as were announced. */
const UNASKED_CHAPTERS = 5
const WIDENED = 'targeted:'
const NAMED_ALIASES = 3
/** As many as an event can hold. */
const LOGGED_ALIASES = 20

/** The chapters of the job, and how many more may be read before its author is asked. */
function chaptersBeingRead(store: Store, job: JobRow) {
  const rows = store.all<{ unitId: string; id: string }>(
    `SELECT DISTINCT u.id AS unitId, k.chapter_id AS id
    FROM ltd_units u, json_each(u.spec_json, '$.chunkIds') listed CROSS JOIN ltd_chunks k
    WHERE u.job_id = ? AND u.kind = 'reading' AND k.source_id = ? AND k.id = listed.value`,
    job.id,
    job.source_id,
  )
  const [widened = [], announced = []] = [true, false].map((isWidened) =>
    rows.filter(({ unitId }) => unitId.startsWith(WIDENED) === isWidened),
  )
  const most = Math.max(UNASKED_CHAPTERS, new Set(announced.map(({ id }) => id)).size)
  // Where there are more already, he has agreed to them.
  const unasked = widened.length > most ? most : most - widened.length
  return { planned: new Set(rows.map(({ id }) => id)), unasked }
}

export function expandTargetedReading(store: Store, input: LongTextStoreInput<'expandTargetedReading'>) {
  const job = findJob(store, input)
  const configuration = store.configuration(job)
  const { targetedAsset, targetedSearchedAliases = [], targetedExpansionRounds = 0 } = configuration
  const hasRegistry = store.has(`SELECT 1 FROM ltd_units WHERE job_id = ? AND kind = 'registry'`, job.id)
  if (!targetedAsset || job.status !== 'running' || hasRegistry || targetedExpansionRounds >= MAX_EXPANSIONS) {
    return summary(store, job)
  }
  const request = parseTargetedAssetRequest(targetedAsset)
  const searched = new Set([request.name, ...request.aliases, ...targetedSearchedAliases])
  // “师父” stands in nearly every chapter of some books, and all of them would be read and paid for.
  const aliases = uniqueTrimmedList(input.aliases).filter(
    (alias) => alias.length <= MAX_TARGET_NAME_LENGTH && !searched.has(alias) && !isFormOfAddress(alias),
  )
  if (!aliases.length) return summary(store, job)

  const chapters = readChapters(store, job.source_id)
  const found = new Set(
    aliases.flatMap((name) => locateTargetedAssetSource(chapters, { name, chapterIds: request.chapterIds }).chapterIds),
  )
  const { planned, unasked } = chaptersBeingRead(store, job)
  // Cut anew: the source also holds the chunks of other jobs, which cover the same text.
  const chunks = planReading(chapters, modelsOf(job).reading, configuration).chunks.filter(
    ({ chapterId }) => found.has(chapterId) && !planned.has(chapterId),
  )
  const { targetedConsent } = configuration
  if (chunks.length > unasked && targetedConsent !== 'given') {
    if (targetedConsent === 'refused') return summary(store, job)
    store.writeConfiguration(job, { ...configuration, targetedConsent: 'asked' })
    const names = aliases.slice(0, NAMED_ALIASES).map((alias) => `“${alias}”`)
    const error = `${names.join('、')}也是“${request.name}”的叫法，另有 ${chunks.length} 处正文提到，还没有读。读完要再付 ${chunks.length} 次 AI 调用的费用。`
    return block(store, { ...input, error })
  }
  for (const chunk of chunks) storeChunk(store, job.source_id, chunk)
  const units = chunks.map(
    (chunk): LongTextUnitSpec => ({
      id: `${WIDENED}${chunk.id}`,
      kind: 'reading',
      title: `别名补查 · ${chapterName(chunk)}`,
      priority: chunk.order,
      chunkIds: [chunk.id],
      input: { sourceChapters: chaptersOfChunks([chunk]) },
    }),
  )
  insertUnits(store, job, units)
  store.writeConfiguration(job, {
    ...configuration,
    targetedSearchedAliases: [...targetedSearchedAliases, ...aliases],
    targetedExpansionRounds: targetedExpansionRounds + 1,
    // It was given for these.
    targetedConsent: undefined,
  })
  store.event(job, 'targeted.alias_search', { aliases: aliases.slice(0, LOGGED_ALIASES), count: units.length })
  return summary(store, job)
}

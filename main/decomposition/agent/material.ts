// What a sub-agent is given to read.
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import { type ChaptersById, citedParagraphs, sourceSegments } from '@shared/decomposition/evidence'
import { namesOf, ownersByName } from '@shared/decomposition/registry-edits'
import type { AssetRegistry, AssetRegistryEntry, DecompositionChunk } from '@shared/decomposition/types'
import { ASSET_TOPICS } from '@shared/decomposition/units'
import { collapseWhitespace } from '@shared/text/plain-text'
import { spreadSample, uniqueTrimmedList } from '@shared/values'

const SAMPLES_PER_ENTRY = [24, 16, 10, 6, 3, 2, 1]
const MAX_NOTE_LENGTH = 240
const MAX_PARAGRAPH_LENGTH = 400
const REGISTRY_COLUMNS = 'id|topic|名称|别名|形态与类型|首见章|出现次数|最早和最晚的笔记'

/** As it counts in a request, where it is JSON inside JSON. */
const sentTokens = (material: unknown) => estimateJsonTokens(JSON.stringify(material))

export function readerMaterial(chunk: DecompositionChunk, chapterIds: readonly string[], chapters: ChaptersById) {
  return {
    chunkId: chunk.id,
    chapters: chapterIds.map((chapterId) => {
      const { title, order, text = '' } = chapters.get(chapterId) ?? {}
      return { chapterId, title, order, segments: sourceSegments(text, chunk.segment) }
    }),
  }
}

const notesOf = ({ mentions }: AssetRegistryEntry, limit: number, maxLength: number) =>
  spreadSample(
    uniqueTrimmedList(
      mentions.map(({ description }) => description),
      { maxLength },
    ),
    limit,
  )

/** One short line for each entry that fits. Those that share a name come first: they are what there is to rule on. */
export function registrarMaterial(registry: AssetRegistry, maxTokens: number) {
  const rows = ASSET_TOPICS.flatMap((topic) => {
    const owners = ownersByName(registry[topic])
    return registry[topic].map((entry) => {
      const { id, name, aliases, form, assetKind, firstChapterOrder, chunkCount } = entry
      const kind = form ? `${form} ${assetKind}` : ''
      const cells = [
        id,
        topic,
        name,
        aliases.join('、'),
        kind,
        firstChapterOrder,
        chunkCount,
        notesOf(entry, 2, 40).join('；'),
      ]
      const isShared = namesOf(entry).some((text) => owners.get(text)?.size !== 1)
      return { line: collapseWhitespace(cells.join('|')), isShared }
    })
  }).sort((a, b) => Number(b.isShared) - Number(a.isShared))

  let room = maxTokens - sentTokens(REGISTRY_COLUMNS)
  const entries: string[] = []
  for (const { line } of rows) {
    room -= sentTokens(line)
    if (room < 0) break
    entries.push(line)
  }
  return { columns: REGISTRY_COLUMNS, entries, omitted: rows.length - entries.length }
}

/** Notes and paragraphs from all over the book, thinned evenly until they fit. */
export function archivistMaterial(entries: readonly AssetRegistryEntry[], chapters: ChaptersById, maxTokens: number) {
  const cited = entries.map((entry) =>
    citedParagraphs(entry, chapters).map((item) => ({
      registryEntryId: entry.id,
      ...item,
      quote: item.quote.slice(0, MAX_PARAGRAPH_LENGTH),
    })),
  )
  const sampled = (limit: number) => ({
    registry: entries.map((entry) => {
      const { id, name, aliases, form, assetKind, tier } = entry
      return { id, name, aliases, form, assetKind, tier, notes: notesOf(entry, limit, MAX_NOTE_LENGTH) }
    }),
    sourceEvidence: cited.flatMap((items) => spreadSample(items, limit)),
  })
  return sampled(SAMPLES_PER_ENTRY.find((limit) => sentTokens(sampled(limit)) <= maxTokens) ?? 1)
}

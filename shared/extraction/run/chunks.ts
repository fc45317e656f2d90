// The chunks with which a run starts, and the halves of one that holds more than an answer can.
import type { EvidenceSnippet } from '@shared/scenes/types'
import { groupBy } from '@shared/values'
import type { AssetExtractionPayload } from '../candidates'
import { underHeading } from '../headings'
import type { AssetExtractionType } from '../types'
import type { AssetExtractionInput } from '../view'
import {
  buildCharacterExtractionChunks,
  characterChunkOf,
  splitSaturatedCharacterExtractionChunk,
} from './character-chunks'
import { hasCandidates } from './payload'
import type { AssetExtractionChunk, AssetExtractionRun, CharacterExtractionChunk } from './types'
import { buildTextWindows, splitSaturatedSceneChunk, WINDOW_CHARS } from './windows'

/** Every split is paid for: a model that always claims to have more must not cut the text down to single words. */
const MAX_SPLIT_DEPTH = 6

type ChunkText = Pick<AssetExtractionChunk, 'text' | 'chapterIds' | 'characterChunk'>

function newChunk(source: ChunkText, phase: AssetExtractionChunk['phase'], depth = 0): AssetExtractionChunk {
  return { id: crypto.randomUUID(), ...source, depth, done: false, passes: [], phase }
}

const firstPhaseOf = (assetType: AssetExtractionType) => (assetType === 'props' ? undefined : 'roster')

const textOfCharacterChunk = (characterChunk: CharacterExtractionChunk): ChunkText => ({
  text: characterChunk.text,
  chapterIds: characterChunk.chapterIds,
  characterChunk,
})

export function buildChunks({ assetType, chapters, chapterIds, context }: AssetExtractionInput) {
  const wanted = chapterIds && new Set(chapterIds)
  const chosen = chapters.filter(({ id }) => wanted?.has(id) ?? true)
  const texts =
    assetType === 'characters'
      ? buildCharacterExtractionChunks(chosen).map(textOfCharacterChunk)
      : buildTextWindows(chosen, WINDOW_CHARS[assetType], context.projectKind)
  return texts.map((text) => newChunk(text, firstPhaseOf(assetType)))
}

/** The text of each chapter by itself. */
export function chapterTexts({ chapters, context }: AssetExtractionRun, chunk: AssetExtractionChunk): ChunkText[] {
  const { text, chapterIds, characterChunk } = chunk
  if (characterChunk) {
    const chapterSegments = groupBy(characterChunk.segments, ({ chapterId }) => chapterId).values()
    return [...chapterSegments].map((own) => textOfCharacterChunk(characterChunkOf(characterChunk.index, own)))
  }
  const titles = new Map(chapters.map(({ id, title }) => [id, title]))
  const starts: { id: string; at: number }[] = []
  for (const id of new Set(chapterIds)) {
    const at = text.indexOf(underHeading(context.projectKind, titles.get(id) ?? '', ''), (starts.at(-1)?.at ?? -1) + 1)
    // Half of a chunk also names the chapters of the other half.
    if (at >= 0) starts.push({ id, at })
  }
  return starts.map(({ id, at }, index) => ({ text: text.slice(at, starts[index + 1]?.at), chapterIds: [id] }))
}

/** A chunk of its own for each chapter. */
export const chapterChunks = (run: AssetExtractionRun, chunk: AssetExtractionChunk): AssetExtractionChunk[] =>
  chapterTexts(run, chunk).map((text) => newChunk(text, firstPhaseOf(run.assetType), chunk.depth))

/** Each entry goes to every half that holds one of its quotations, else to the first. */
function seedsOf(halves: readonly ChunkText[], half: ChunkText, found: AssetExtractionPayload): AssetExtractionPayload {
  function belongs(quotes: readonly EvidenceSnippet[]): boolean {
    const holders = halves.filter(({ text }) => quotes.some(({ snippet }) => snippet && text.includes(snippet)))
    return holders.length ? holders.includes(half) : half === halves[0]
  }
  return {
    characters: found.characters.filter(({ evidence }) => belongs(evidence)),
    appearances: found.appearances.filter(({ evidence }) => belongs(evidence)),
    scenes: found.scenes.filter(({ evidence, sourceRefs }) => belongs([...evidence, ...sourceRefs])),
    sceneFamilies: found.sceneFamilies.filter(({ sourceRefs }) => belongs(sourceRefs)),
    props: [],
  }
}

/** What was found so far becomes the first pass of the halves. Nothing when the chunk cannot be split. */
export function splitChunk(chunk: AssetExtractionChunk, found: AssetExtractionPayload) {
  if (chunk.depth >= MAX_SPLIT_DEPTH) return undefined
  const halves = chunk.characterChunk
    ? splitSaturatedCharacterExtractionChunk(chunk.characterChunk)?.map(textOfCharacterChunk)
    : splitSaturatedSceneChunk(chunk.text)?.map((text) => ({ text, chapterIds: chunk.chapterIds }))
  return halves?.map((half) => ({
    ...newChunk(half, 'roster', chunk.depth + 1),
    passes: [seedsOf(halves, half, found)].filter(hasCandidates),
  }))
}

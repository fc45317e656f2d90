// A step's id names its chunk and how far that has come, so a result that arrives twice fits only once.
import { currentBatch } from './batches'
import type { AssetExtractionChunk, AssetExtractionRun, AssetExtractionVisual } from './types'

function passMark(chunk: AssetExtractionChunk): string | number {
  const { phase, passes, profileBatchIndex = 0 } = chunk
  if (phase === 'coverage-audit') return `${phase}:${passes.length}`
  if (phase !== 'profile') return phase ?? passes.length
  const { splitDepth } = currentBatch(chunk)
  return `${phase}:${profileBatchIndex}${splitDepth ? `:${splitDepth}` : ''}`
}

export const chunkStepId = (chunk: AssetExtractionChunk) => `${chunk.id}:${passMark(chunk)}`

export const visualStepId = (visual: AssetExtractionVisual) => `visual:${visual.id}`

export const chunkAtStep = (run: AssetExtractionRun, stepId: string | undefined) =>
  run.chunks.find((chunk) => !chunk.done && chunkStepId(chunk) === stepId)

export const visualAtStep = (run: AssetExtractionRun, stepId: string | undefined) =>
  run.visuals.find((visual) => !visual.done && visualStepId(visual) === stepId)

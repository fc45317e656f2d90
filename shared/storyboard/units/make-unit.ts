import { extractAssetMentions } from './mentions'
import { parseContinuityHint, parseDurationHint } from './readers'
import { hashProductionUnitSource } from './source-text'
import {
  type ProductionDocument,
  type ProductionTextBlock,
  type ScriptSplitProductionCompilation,
  type ScriptSplitProductionProfile,
  type ScriptSplitProductionUnit,
  scriptSplitProductionUnitSchemaV1,
} from './types'

export type LayoutCompiler = (
  document: ProductionDocument,
  profile: ScriptSplitProductionProfile,
) => Omit<ScriptSplitProductionCompilation, 'profile'>

interface UnitOptions
  extends Partial<Pick<ScriptSplitProductionUnit, 'durationHintSec' | 'internalShotCount' | 'shotlist'>> {
  /** The text whose names count as mentions, where that is not the whole block. */
  assetSource?: string
}

const EXCERPT_LENGTH = 4000

function sanitizeId(text: string, fallback: string): string {
  return text.match(/[\p{L}\p{N}_-]+/gu)?.join('-') ?? fallback
}

export function makeUnit(
  { documentId, sourceHash, skillId, skillVersion }: ProductionDocument,
  productionProfile: ScriptSplitProductionProfile,
  block: ProductionTextBlock,
  submissionPrompt: string,
  options: UnitOptions = {},
): ScriptSplitProductionUnit {
  const { number, text } = block
  const { durationHintSec = parseDurationHint(text), internalShotCount = null, assetSource, shotlist } = options
  const externalUnitId = sanitizeId(block.externalUnitId, `unit-${number}`)
  return scriptSplitProductionUnitSchemaV1.parse({
    schemaVersion: 1,
    id: `vq-production-${sanitizeId(documentId, 'document')}-${externalUnitId}`,
    number,
    title: block.title.trim() || `生产单元 ${number}`,
    submissionPrompt: submissionPrompt.trim(),
    rawBlock: text,
    durationHintSec,
    internalShotCount,
    continuityHint: parseContinuityHint(text),
    assetMentions: extractAssetMentions(assetSource || text),
    ...(shotlist && { shotlist }),
    source: {
      documentId,
      sourceHash,
      documentSourceHash: sourceHash,
      unitHash: hashProductionUnitSource(text),
      skillId,
      skillVersion,
      productionProfile,
      externalUnitId,
      sourceExcerpt: text.slice(0, EXCERPT_LENGTH),
    },
  } satisfies ScriptSplitProductionUnit)
}

/** For the layouts in which every warning calls for a person. */
export function judged(units: ScriptSplitProductionUnit[], warnings: string[]): ReturnType<LayoutCompiler> {
  return { units, warnings, requiresManualReview: !units.length || warnings.length > 0 }
}

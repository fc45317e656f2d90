// A production unit is one request to the video line, cut from a split document.
// The schemas test types and no lengths: one unit that fails them ends the whole compile.
import { ASSET_ENTITY_TYPES } from '@shared/images/types'
import { z } from 'zod'

export const SCRIPT_SPLIT_PRODUCTION_PROFILES = [
  'automatic-storyboard-segment-v1',
  'video-table-row-v1',
  'fenwei-segment-v1',
  'seedance-segment-v1',
  'fine-storyboard-segment-v1',
  'wenxi-generation-unit-v1',
  'script-to-drama-segment-v1',
  'shotlist-segment-v1',
  'stage-shot-block-v1',
  'skill-native-manual',
] as const

export type ScriptSplitProductionProfile = (typeof SCRIPT_SPLIT_PRODUCTION_PROFILES)[number]

const text = z.string()
const summarized = z.object({ summary: text })

export const scriptSplitAssetMentionSchema = z.object({
  rawName: text,
  kind: z.enum(ASSET_ENTITY_TYPES).optional(),
  evidence: z.enum(['explicit-at', 'typed-field', 'fixed-dialogue', 'exact-name']),
  confidence: z.number(),
})

export const shotlistSchema = z.object({
  contractVersion: z.literal(1),
  sections: z.object({ lock: text, positive: text, negative: text, fixedTail: text, timeline: text }),
  spatialLock: summarized.extend({
    characters: z.array(z.object({ assetName: text, screenSide: text, depth: text, facing: text, distance: text })),
    props: z.array(z.object({ assetName: text, owner: text.optional(), position: text })),
  }),
  axisLock: z.object({
    axisDescription: text,
    allowedCameraSide: text,
    crossingPolicy: z.enum(['motivated-only', 'forbid']),
  }),
  startState: summarized,
  endState: summarized,
  frameContract: z.object({ firstPanel: text, lastPanel: text, inheritPreviousTail: z.boolean() }),
  blockingIssues: z.array(text),
  warnings: z.array(text),
  shots: z.array(
    z.object({
      number: z.number(),
      startSec: z.number(),
      endSec: z.number(),
      durationSec: z.number(),
      function: text,
      shotSpec: text,
      camera: text,
      axisSide: text,
      action: text,
      audioVfx: text,
    }),
  ),
})

export const scriptSplitProductionUnitSchemaV1 = z.object({
  schemaVersion: z.literal(1),
  id: text,
  number: z.int(),
  title: text,
  submissionPrompt: text,
  rawBlock: text,
  durationHintSec: z.number().nullable(),
  internalShotCount: z.int().nullable(),
  continuityHint: z.enum(['continue', 'reset', 'auto']),
  assetMentions: z.array(scriptSplitAssetMentionSchema),
  shotlist: shotlistSchema.optional(),
  source: z.object({
    documentId: text,
    sourceHash: text,
    documentSourceHash: text,
    unitHash: text,
    skillId: text,
    skillVersion: text,
    productionProfile: z.enum(SCRIPT_SPLIT_PRODUCTION_PROFILES),
    externalUnitId: text,
    sourceExcerpt: text,
  }),
})

export type ScriptSplitAssetMention = z.infer<typeof scriptSplitAssetMentionSchema>
export type ShotlistContract = z.infer<typeof shotlistSchema>
export type ShotlistShot = ShotlistContract['shots'][number]
export type ShotlistCharacterPlacement = ShotlistContract['spatialLock']['characters'][number]
export type ShotlistPropPlacement = ShotlistContract['spatialLock']['props'][number]
export type ScriptSplitProductionUnit = z.infer<typeof scriptSplitProductionUnitSchemaV1>

export interface ProductionTextBlock {
  /** The unit's id within its document, such as B03. */
  externalUnitId: string
  title: string
  /** The position among the document's blocks, from 1. */
  number: number
  text: string
}

export interface ScriptSplitProductionDocumentInput {
  documentId: string
  title?: string
  /** The stored body: Markdown or editor HTML. */
  contentText: string
  sourceHash: string
  skillId: string
  skillName?: string
  skillVersion?: string
}

/** A document with trimmed fields whose `contentText` is Markdown. */
export type ProductionDocument = Required<ScriptSplitProductionDocumentInput>

export interface ScriptSplitProductionCompilation {
  profile: ScriptSplitProductionProfile
  units: ScriptSplitProductionUnit[]
  warnings: string[]
  /** A person must confirm the units before they go into automatic production. */
  requiresManualReview: boolean
  /** Fine storyboards only; null when a unit has no duration. */
  totalDurationSec?: number | null
}

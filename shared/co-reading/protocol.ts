// Co-reading: the backend of the browser edition reads chapters and proposes cards, of which the author approves some.
import { assetExtractionTypes } from '@shared/extraction/types'
import { z } from 'zod'
import { MAX_ALIAS_LENGTH, MAX_CO_READING_ITEMS, MAX_TARGET_ALIASES } from './limits'

export const CO_READING_PROTOCOL = 'vq-co-reading-v1'

const STATUSES = ['queued', 'pending', 'running', 'failed', 'canceled', 'review', 'approved', 'stale'] as const
const MODES = ['full', 'incremental', 'gap-fill'] as const

const protocol = z.literal(CO_READING_PROTOCOL)
const kind = z.enum(assetExtractionTypes)
const asset = z.object({ id: z.string(), kind, name: z.string() })
const chapter = z.object({ id: z.string(), revision: z.int() })

const candidate = asset.extend({
  description: z.string(),
  evidence: z.string(),
  chapterId: z.string(),
  aliases: z.array(z.string()),
})

export const coReadingTaskSchema = z.object({
  protocol,
  id: z.string(),
  /** The operation that has started it, and the last one that was applied. */
  operationId: z.string(),
  lastOperationId: z.string(),
  appliedOperationIds: z.array(z.string()).optional(),
  status: z.enum(STATUSES),
  mode: z.enum(MODES),
  kinds: z.array(kind),
  createdAt: z.string(),
  model: z.string(),
  completed: z.number(),
  total: z.number(),
  chapterCount: z.number(),
  /** The cards that a candidate may be written onto. */
  existingAssets: z.array(asset).optional(),
  retryable: z.boolean().optional(),
  error: z.string().optional(),
  candidates: z.array(candidate).optional(),
  receipt: z.object({ operationId: z.string(), assetIds: z.array(z.string()) }).optional(),
})

export const coReadingOverviewSchema = z.object({
  protocol,
  enabled: z.boolean(),
  models: z.array(z.object({ modelKey: z.string(), name: z.string() })),
  chapters: z.array(chapter.extend({ title: z.string() })),
  tasks: z.array(coReadingTaskSchema),
})

const target = z.object({
  name: z.string().trim().min(1).max(MAX_ALIAS_LENGTH),
  aliases: z.array(z.string().min(1).max(MAX_ALIAS_LENGTH)).max(MAX_TARGET_ALIASES),
  excerpt: z.string().optional(),
  scanAll: z.boolean(),
})

const operation = { projectId: z.string().min(1), operationId: z.uuid() }
const onTask = { ...operation, taskId: z.string().min(1) }

export const coReadingMutationSchema = z.discriminatedUnion('action', [
  z.object({
    ...operation,
    action: z.literal('start'),
    mode: z.enum(MODES),
    model: z.string().min(1),
    kinds: z.array(kind).min(1),
    chapters: z.array(chapter).min(1).max(MAX_CO_READING_ITEMS),
    /** For a gap-fill: the one asset that is looked for. */
    target: target.optional(),
  }),
  z.object({
    ...onTask,
    action: z.literal('approve'),
    candidateIds: z.array(z.string()).max(MAX_CO_READING_ITEMS),
    /** Candidate id to the id of an existing card of its kind. */
    reuse: z.record(z.string(), z.string()),
    /** Closes the review, whatever is left in it. */
    finalize: z.boolean(),
  }),
  z.object({ ...onTask, action: z.literal('cancel') }),
  z.object({ ...onTask, action: z.literal('retry') }),
])

// Storyboards that the backend of the browser edition makes, as tasks that outlive the page.
import { z } from 'zod'
import { STORYBOARD_STYLES } from '../storyboard/catalog'
import { MAX_STORYBOARD_SEGMENTS } from './limits'
import { STORYBOARD_SOURCES } from './options'

export const STORYBOARD_PROTOCOL = 'vq-storyboard-v1'
const STATUSES = ['queued', 'pending', 'running', 'failed', 'canceled', 'stale', 'succeeded'] as const

const protocol = z.literal(STORYBOARD_PROTOCOL)
const count = z.int()
const image = z.object({ mediaId: z.string(), linkId: z.string() })

export const storyboardTaskSchema = z.object({
  protocol,
  id: z.string(),
  chapterId: z.string(),
  /** The operation that has started it, and the last one that was applied. */
  operationId: z.string(),
  lastOperationId: z.string(),
  status: z.enum(STATUSES),
  /** Segments. */
  completed: count,
  total: count,
  model: z.string(),
  createdAt: z.string(),
  retryable: z.boolean(),
  error: z.string().optional(),
  documentId: z.string().optional(),
  /** The storyboard as Markdown. */
  content: z.string().optional(),
})

export const storyboardOverviewSchema = z.object({
  protocol,
  enabled: z.boolean(),
  /** In seconds. */
  supportedDurations: z.array(z.int().positive()).optional(),
  /** Null when the backend does not have the episode. */
  chapter: z.object({ id: z.string(), title: z.string(), revision: count }).nullable(),
  images: z.array(image),
  skill: z.object({ id: z.string(), version: z.string() }).nullable(),
  models: z.array(z.object({ modelKey: z.string(), name: z.string(), supportsImages: z.boolean() })),
  tasks: z.array(storyboardTaskSchema),
})

const operation = { projectId: z.string().min(1), chapterId: z.string().min(1), operationId: z.uuid() }
const onTask = { ...operation, taskId: z.string().min(1) }

export const storyboardMutationSchema = z.discriminatedUnion('action', [
  z.object({
    ...operation,
    action: z.literal('start'),
    /** Of the episode, the images and the skill: those that the author has seen. */
    revision: count,
    images: z.array(image),
    skillVersion: z.string(),
    model: z.string().min(1),
    options: z.object({
      duration: z.int(),
      segments: z.int().min(1).max(MAX_STORYBOARD_SEGMENTS),
      source: z.enum(STORYBOARD_SOURCES),
      performance: z.enum(STORYBOARD_STYLES),
      aspect: z.enum(['auto', '9:16', '16:9']),
    }),
  }),
  z.object({ ...onTask, action: z.literal('retry') }),
  z.object({ ...onTask, action: z.literal('cancel') }),
])

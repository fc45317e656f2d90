/*
 * Checks what is sent to open a canvas, start its backend, run a task or bring in a storyboard,
 * and what comes back. The TypeScript types at the end are inferred from the schemas, so a new
 * field is added in one place. Requests are strict: an unknown field fails the parse. Results are
 * plain objects, which drop unknown fields instead, so an answer that tells more still parses.
 */
import { z } from 'zod'
import { MAX_MANAGED_ASSETS, scopedId, sha256Digest, vqCanvasAssetReferenceSchema } from './asset-reference'
import { vqCanvasScopeSchema } from './scope'

const CANVAS_MODES = ['editable', 'readonly'] as const
export type CanvasMode = (typeof CANVAS_MODES)[number]

export const CANVAS_PERMISSIONS = ['read', 'edit', 'generate', 'import-asset'] as const

/**
 * `initialWorkflow` is passed on unchecked, so its reader has to check its form. `permissions` may
 * be empty or name one permission twice, and `mode` is not compared with it.
 */
export const vqCanvasOpenRequestSchema = z.strictObject({
  scope: vqCanvasScopeSchema,
  projectTitle: z.string(),
  isTeamProject: z.boolean().optional(),
  chapterTitle: z.string(),
  scriptSnapshot: z.strictObject({ text: z.string(), sha256: sha256Digest }).optional(),
  mode: z.enum(CANVAS_MODES),
  permissions: z.array(z.enum(CANVAS_PERMISSIONS)),
  managedAssets: z.array(vqCanvasAssetReferenceSchema).max(MAX_MANAGED_ASSETS),
  initialWorkflow: z.unknown().optional(),
})

/** What the backend gets when it starts to serve a chapter: all that the request to open it said. */
export const vqCanvasBootstrapRequestSchema = vqCanvasOpenRequestSchema
export const vqCanvasBootstrapResultSchema = z.object({ scope: vqCanvasScopeSchema })

export const vqCanvasTaskRequestSchema = z.strictObject({ scope: vqCanvasScopeSchema, nodeId: scopedId })
export const vqCanvasTaskResultSchema = z.object({
  scope: vqCanvasScopeSchema,
  taskId: z.string(),
  status: z.string(),
})

/** An automatic storyboard on its way to the canvas. */
export const vqCanvasStoryboardImportSchema = z.strictObject({
  projectId: scopedId,
  chapterId: scopedId,
  documentId: scopedId,
  text: z.string(),
})

export type CanvasOpenRequest = z.infer<typeof vqCanvasOpenRequestSchema>
export type CanvasBootstrapRequest = z.infer<typeof vqCanvasBootstrapRequestSchema>
export type CanvasBootstrapResult = z.infer<typeof vqCanvasBootstrapResultSchema>
export type CanvasTaskRequest = z.infer<typeof vqCanvasTaskRequestSchema>
export type CanvasTaskResult = z.infer<typeof vqCanvasTaskResultSchema>
export type CanvasStoryboardRequest = z.infer<typeof vqCanvasStoryboardImportSchema>

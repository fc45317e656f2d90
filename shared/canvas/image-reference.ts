import { z } from 'zod'

/** An image as it is handed to the canvas: `source` lies in the canvas's own media, or says where the image would be. */
export const vqCanvasImageReferenceSchema = z.strictObject({
  source: z.string(),
  label: z.string(),
  assetId: z.string(),
  sha256: z.string().optional(),
  sizeBytes: z.number().int().min(0).optional(),
  mime: z.string().optional(),
  cacheKey: z.string().optional(),
  /** As the workspace has it. */
  sourcePath: z.string(),
  sourceKind: z.enum(['cloud-library', 'local-graph']),
  cloudProjectId: z.string().optional(),
  cloudNodeId: z.string().optional(),
  cloudMediaId: z.string().optional(),
  revision: z.number().int().min(0).optional(),
  status: z.string(),
})

export type CanvasImageReference = z.infer<typeof vqCanvasImageReferenceSchema>

// What the backend says of archives that an author brings into a browser. Only those who ask for it need these forms.
import { z } from 'zod'

const text = z.string().regex(/\S/)
const count = z.int().min(0)

const preview = z.object({
  title: z.string(),
  /** Names exactly this content with exactly these modules. */
  previewHash: text,
  entityCount: count,
  mediaCount: count,
  mediaBytes: count,
  excluded: z.array(z.object({ module: text, reason: z.string(), count })),
})

export const archiveMigrationTaskSchema = z.object({
  uploadId: text,
  phase: z.enum(['inspect', 'commit']),
  status: z.enum(['pending', 'queued', 'running', 'succeeded', 'failed', 'cancelled']),
  createdAt: z.string().refine((time) => !Number.isNaN(Date.parse(time))),
  /** The project that a commit has made. */
  projectId: text.optional(),
  error: z.string().optional(),
  preview: preview.optional(),
})

export const archiveMigrationSpaceSchema = z.object({
  tenantId: text,
  ownerType: z.enum(['personal', 'team']),
  ownerName: text,
  /** What this space takes over. */
  modules: z.array(text),
  tasks: z.array(archiveMigrationTaskSchema),
})

export const archiveUploadPlanSchema = z.object({
  uploadId: text,
  partSize: z.int().min(1),
  /** One address per part. */
  urls: z.array(z.unknown()),
})

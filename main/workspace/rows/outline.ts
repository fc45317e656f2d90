import type { OutlineItem, OutlineVolume, WorkflowDocument } from '@shared/outline/types'
import { defineCodec, defineOpenCodec, integer, text } from './codec'

/** The workflow documents of a volume are rows of their own. */
export const outlineVolumeCodec = defineOpenCodec<OutlineVolume>({
  id: text,
  title: text,
  wordTarget: text,
  summary: text,
  workflowDocuments: null,
})

export const outlineItemCodec = defineOpenCodec<OutlineItem>({
  id: text,
  volumeId: text,
  title: text,
  wordTarget: text,
  conflict: text,
  summary: text,
  status: text,
  sortOrder: integer,
})

export const workflowDocumentCodec = defineCodec<WorkflowDocument>({
  key: { ...text, column: 'doc_key' },
  title: text,
  content: text,
  updatedAt: text,
})

import { keepRecord } from '@renderer/store/kept-list'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import { asRecord, asText, parseJson, recordList, type UnknownRecord, uniqueId } from '@shared/values'
import type { JobMedium } from '@shared/web-edition/external-jobs'
import { type FieldValue, JOB_TOOLS, type JobTool } from './tools'

export interface JobFile extends JobMedium {
  name: string
}

/** What the author has set for one tool. */
export interface JobForm {
  values: Record<string, FieldValue>
  files: JobFile[]
  /**
   * For the backend a form is a node of the canvas. A changed form is another one, so that its job never takes what an
   * earlier one has made; an unchanged one goes on with the job that a closed studio has left open.
   */
  nodeId: string
}

interface KeptForms {
  toolId: string
  forms: Record<string, JobForm>
}

export const newNodeId = () => uniqueId('local-job')

/** Why the form cannot be run yet. */
export function lacking({ fields, files }: JobTool, form: JobForm): string {
  const blank = fields.find(({ name, initial }) => initial === '' && !asText(form.values[name]).trim())
  if (blank) return `请填写${blank.label}`
  const missing = files[form.files.length]
  return missing ? `请选择${missing}` : ''
}

/** What the executor reads. */
export function payloadOf({ payload }: JobTool, { values, files }: JobForm): UnknownRecord {
  return { ...payload, ...values, ...(files.length > 0 && { mediaIds: files.map(({ mediaId }) => mediaId) }) }
}

const keyOf = ({ projectId, chapterId }: CanvasChapterScope) => `local-jobs:${projectId}:${chapterId}`

function readForm({ fields }: JobTool, stored: UnknownRecord): JobForm {
  const values = asRecord(stored.values)
  const known = fields.map(({ name, initial }): [string, FieldValue] => {
    const value = values[name]
    return [name, typeof value === typeof initial ? (value as FieldValue) : initial]
  })
  const files = recordList(stored.files).map(({ mediaId, mimeType, name }) => ({
    ...{ mediaId: asText(mediaId), mimeType: asText(mimeType), name: asText(name) },
  }))
  return { values: Object.fromEntries(known), files, nodeId: asText(stored.nodeId) || newNodeId() }
}

/** One for every tool, as the author has left it. */
export function readForms(scope: CanvasChapterScope): KeptForms {
  const { toolId, forms } = asRecord(parseJson(localStorage.getItem(keyOf(scope))))
  const all = JOB_TOOLS.map((tool) => [tool.id, readForm(tool, asRecord(asRecord(forms)[tool.id]))])
  return { toolId: asText(toolId), forms: Object.fromEntries(all) }
}

/** A full storage takes nothing from the page that is open. */
export const keepForms = (scope: CanvasChapterScope, forms: KeptForms) => void keepRecord(keyOf(scope), { ...forms })

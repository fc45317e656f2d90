import {
  isPlaceholderWorkflowDocument,
  type WorkflowDocumentDefinition,
  workflowDocumentDefinitions,
} from '@shared/stand-ins/workflow-documents'
import { asText, nowIso, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import type { OutlineVolume, WorkflowDocument, WorkflowDocumentKey } from './types'

function storedDocument(stored: readonly UnknownRecord[], key: WorkflowDocumentKey): UnknownRecord | undefined {
  return stored.findLast((document) => document.key === key)
}

function holdsOwnText(document: UnknownRecord | undefined, definition: WorkflowDocumentDefinition): boolean {
  const content = trimmedText(document?.content)
  return content !== '' && content !== definition.defaultContent
}

function buildDocument(definition: WorkflowDocumentDefinition, stored: UnknownRecord = {}): WorkflowDocument {
  const content = asText(stored.content)
  return {
    key: definition.key,
    title: definition.title,
    content: content.trim() ? content : definition.defaultContent,
    updatedAt: asText(stored.updatedAt) || nowIso(),
  }
}

/** Exactly one document per definition, in the order of the definitions. */
export function normalizeWorkflowDocuments(value?: unknown): WorkflowDocument[] {
  const stored = recordList(value)
  return workflowDocumentDefinitions.map((definition) =>
    buildDocument(definition, storedDocument(stored, definition.key)),
  )
}

export function createDefaultWorkflowDocuments(): WorkflowDocument[] {
  return normalizeWorkflowDocuments()
}

/** A volume's documents. Older projects kept theirs per project: those fill in where the volume has no text yet. */
export function normalizeVolumeWorkflowDocuments(value: unknown, projectDocuments: unknown): WorkflowDocument[] {
  const ofVolume = recordList(value)
  const ofProject = recordList(projectDocuments)
  return workflowDocumentDefinitions.map((definition) => {
    const own = storedDocument(ofVolume, definition.key)
    const inherited = storedDocument(ofProject, definition.key)
    const inherits = !holdsOwnText(own, definition) && holdsOwnText(inherited, definition)
    return buildDocument(definition, inherits ? inherited : own)
  })
}

/** Nobody has written in it, nor named it anew. */
export function isDefaultWorkflowDocument({ key, title, content }: WorkflowDocument): boolean {
  const definition = workflowDocumentDefinitions.find((candidate) => candidate.key === key)
  return title.trim() === definition?.title && content.trim() === definition.defaultContent
}

export function containsOnlyDefaultWorkflowDocuments(documents?: readonly WorkflowDocument[]): boolean {
  return documents?.length === workflowDocumentDefinitions.length && documents.every(isDefaultWorkflowDocument)
}

/** These speak of one volume's work, and would mislead in the next. */
const VOLUME_BOUND_KEYS: readonly WorkflowDocumentKey[] = ['task_plan', 'progress']

/** Above what a later opening tells of the story as it stood after some chapter. */
export const STATE_HEADING = /^## 写到《(.*)》时$/m
const ADDED_SECTION = /^## (?:分[组卷]补全|写到《)/

/**
 * The sections that the outline has added for its new items, or an opening for a later state, when the document holds
 * nothing else. What an earlier volume says goes on holding beside them.
 */
export function addedSectionsAlone({ content }: Pick<WorkflowDocument, 'content'>): string {
  const text = content.replace(/^\s*(?:# .*\s+)?/, '')
  const headings = text.match(/^##? .*/gm) ?? []
  return ADDED_SECTION.test(text) && headings.every((heading) => ADDED_SECTION.test(heading)) ? text : ''
}

type DocumentedVolume = Pick<OutlineVolume, 'id' | 'workflowDocuments'>

/** The volume with other texts in its working files. The very same one where nothing changes. */
export function withWorkflowTexts(volume: OutlineVolume, textOf: (document: WorkflowDocument) => string) {
  const workflowDocuments = volume.workflowDocuments.map((document) => {
    const content = textOf(document)
    return content === document.content ? document : { ...document, content, updatedAt: nowIso() }
  })
  return workflowDocuments.some((document, at) => document !== volume.workflowDocuments[at])
    ? { ...volume, workflowDocuments }
    : volume
}

/** The last, with those before it for as long as they only add to an earlier one. */
function holdingAmong(documents: readonly WorkflowDocument[]): WorkflowDocument[] {
  const last = documents.at(-1)
  return last ? [...(addedSectionsAlone(last) ? holdingAmong(documents.slice(0, -1)) : []), last] : []
}

/** By kind, the documents as the volumes have them that hold in one of these, or in the first. */
export function findWorkflowDocumentsInForce(
  volumes: readonly DocumentedVolume[],
  volumeId = '',
): WorkflowDocument[][] {
  const position = Math.max(
    0,
    volumes.findIndex(({ id }) => id === volumeId),
  )
  const written = volumes
    .slice(0, position + 1)
    .flatMap(({ workflowDocuments }, index) =>
      workflowDocuments.filter(({ key }) => index === position || !VOLUME_BOUND_KEYS.includes(key)),
    )
    .filter((document) => !isPlaceholderWorkflowDocument(document))
  return workflowDocumentDefinitions.map(({ key }) => holdingAmong(written.filter((each) => each.key === key)))
}

/** The written documents that hold in a volume, or in the first: its own, else those of the nearest volume before it. */
export function resolveWorkflowDocumentsInForce(
  volumes: readonly DocumentedVolume[],
  volumeId?: string,
): WorkflowDocument[] {
  const withAdded = (held: WorkflowDocument, document: WorkflowDocument) => ({
    ...document,
    content: `${held.content.trim()}\n\n${addedSectionsAlone(document)}`,
  })
  return findWorkflowDocumentsInForce(volumes, volumeId).flatMap(([first, ...added]) =>
    first ? added.reduce(withAdded, first) : [],
  )
}

/** The volumes without one of them. What those behind it go by stands in the next one from now on. */
export function withoutVolume(volumes: readonly OutlineVolume[], volumeId: string): OutlineVolume[] {
  const at = volumes.findIndex(({ id }) => id === volumeId)
  const [, next] = volumes.slice(at)
  if (!next) return volumes.slice(0, at)
  const held = resolveWorkflowDocumentsInForce(volumes.slice(at, at + 2), next.id)
  const keep = (document: WorkflowDocument) => held.find(({ key }) => key === document.key) ?? document
  return volumes.toSpliced(at, 2, { ...next, workflowDocuments: next.workflowDocuments.map(keep) })
}

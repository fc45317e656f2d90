import { asText, nowIso, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import type { OutlineVolume, WorkflowDocument, WorkflowDocumentKey } from './types'

export interface WorkflowDocumentDefinition {
  key: WorkflowDocumentKey
  title: string
  defaultContent: string
}

function define(key: WorkflowDocumentKey, title: string, hint: string): WorkflowDocumentDefinition {
  return { key, title, defaultContent: `# ${title}\n\n待补充：${hint}` }
}

export const workflowDocumentDefinitions: readonly WorkflowDocumentDefinition[] = [
  define('task_plan', '创作计划', '本阶段的写作目标、推进顺序和下一步安排。'),
  define('findings', '灵感与发现', '拆书心得、可用的桥段，以及写作中冒出的新想法。'),
  define('progress', '写作进度', '已经写完的内容、正在推进的情节和需要回头修改的地方。'),
  define('current_status', '项目概况', '题材与卖点、主角的当前处境和眼下的核心矛盾。'),
  define('novel_setting', '世界与设定', '时代背景、力量体系、势力格局和不可违背的规则。'),
  define('character_relationships', '人物关系', '主要人物的立场、恩怨和关系变化。'),
  define('pending_hooks', '伏笔悬念', '已经埋下的伏笔、尚未揭晓的悬念和计划回收的位置。'),
  define('resource_ledger', '素材清单', '关键道具、财物与能力的得失，以及待用的素材。'),
]

const BARE_PLACEHOLDER = /^(?:#.*\n\s*)?(?:[-*>]\s*)?(?:待 AI 生成.*|待补充[^，。：\n]{0,16}。?)$/

/** Whether the document says nothing but that it is still to be written. A note that mentions 待补充 says more. */
export function isPlaceholderWorkflowDocument({ content }: Pick<WorkflowDocument, 'content'>): boolean {
  const text = content.trim()
  return (
    BARE_PLACEHOLDER.test(text) || workflowDocumentDefinitions.some(({ defaultContent }) => defaultContent === text)
  )
}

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

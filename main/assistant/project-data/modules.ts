// The project's material by module, each record in the one form that the index, the reads and the search all use.
import { bookOf } from '@shared/chapters/book'
import { toldPlot } from '@shared/episodes/told-plot'
import { isNote } from '@shared/knowledge/binding'
import { isProjectConstraint } from '@shared/knowledge/constraints'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { tellsState } from '@shared/outline/told-documents'
import type { WorkflowDocument } from '@shared/outline/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import type { ProjectMaterial } from './material'

export interface DataEntry {
  id: string
  title: string
  /** Stands behind the title, in brackets. */
  kind?: string
  /** Short facts by their label; empty ones are left out. */
  facts?: Record<string, string | undefined>
  text: string
  summary?: string
  /** What it is, where it could pass for the author's own word. */
  standing?: string
}

export interface DataModule {
  heading: string
  /** The entries of its index section. */
  entries(material: ProjectMaterial): DataEntry[]
  /** What can be read and found, where that is more. */
  readable?(material: ProjectMaterial): DataEntry[]
}

function documentEntry(document: KnowledgeDocument): DataEntry {
  const { id, title, sourceType, sourceLabel, content, summary } = document
  const common = { id, title, text: content, summary }
  if (isNote(document)) return { ...common, standing: 'note of an AI, not a settled fact of the story' }
  const facts = { source_type: sourceType, source_label: sourceLabel }
  return { ...common, facts, ...(isReferenceDocument(document) && { standing: 'of another work, not of this story' }) }
}

const nameIn = (records: { id: string; name: string }[], id: string) => records.find((one) => one.id === id)?.name
const titleIn = (records: { id: string; title: string }[], id?: string) => records.find((one) => one.id === id)?.title

function workflowEntries({ workspace }: ProjectMaterial): DataEntry[] {
  const entriesOf = (documents: WorkflowDocument[] = [], volume?: { id: string; title: string }) =>
    documents.map((document) => ({
      id: volume ? `${volume.id}:${document.key}` : document.key,
      title: document.title,
      kind: document.key,
      facts: { volume: volume?.title, state_as_of: tellsState(document) ? document.updatedAt.slice(0, 10) : undefined },
      text: document.content,
    }))
  const ofVolumes = workspace.outlineVolumes.flatMap((volume) => entriesOf(volume.workflowDocuments, volume))
  const isRepeated = ({ kind, text }: DataEntry) => ofVolumes.some((one) => one.kind === kind && one.text === text)
  return [...entriesOf(workspace.workflowDocuments).filter((entry) => !isRepeated(entry)), ...ofVolumes].filter(
    ({ text }) => text.trim(),
  )
}

/** In the order of the index. */
export const DATA_MODULES = {
  worldview: {
    heading: 'Worldview',
    entries: ({ workspace }) =>
      workspace.worldviewEntries.map(({ id, title, type, content }) => ({ id, title, facts: { type }, text: content })),
  },
  characters: {
    heading: 'Characters',
    entries: ({ workspace }) =>
      workspace.characters.map(({ id, name, role, tags, description, appearanceDescription }) => ({
        id,
        title: name,
        kind: role,
        facts: { tags: tags.map(({ label }) => label).join(', '), appearance: appearanceDescription },
        text: description,
      })),
  },
  organizations: {
    heading: 'Organizations',
    entries: ({ workspace: { organizations, organizationMemberships, characters } }) =>
      organizations.map(({ id, name, type, motto, description }) => {
        const members = organizationMemberships
          .filter(({ organizationId }) => organizationId === id)
          .map(({ characterId, role }) => `${nameIn(characters, characterId) ?? characterId}${role && ` (${role})`}`)
        return { id, title: name, facts: { type, motto, members: members.join(', ') }, text: description }
      }),
  },
  relationships: {
    heading: 'Relationships',
    entries: ({ workspace: { characterRelationships, characters } }) =>
      characterRelationships.map(({ id, fromCharacterId: from, toCharacterId: to, type, description, intensity }) => ({
        id,
        title: `${from} -> ${to}`,
        kind: type,
        facts: { from: nameIn(characters, from), to: nameIn(characters, to), intensity: String(intensity) },
        text: description,
      })),
  },
  outline: {
    heading: 'Outline',
    entries: ({ workspace }) =>
      workspace.outlineItems.map(({ id, title, volumeId, wordTarget, conflict, summary }) => ({
        id,
        title,
        standing: bookOf(workspace).nameInText({ id, title }),
        facts: { volume: titleIn(workspace.outlineVolumes, volumeId), word_target: wordTarget, conflict },
        text: summary,
      })),
  },
  plot_threads: {
    heading: 'Plot Threads',
    entries: ({ workspace: { plotThreads, chapters } }) =>
      plotThreads.map(({ id, title, status, description, openedInChapterId, closedInChapterId }) => ({
        id,
        title,
        kind: status,
        facts: { opened_in: titleIn(chapters, openedInChapterId), closed_in: titleIn(chapters, closedInChapterId) },
        text: description,
      })),
  },
  inspiration: {
    heading: 'Inspiration',
    entries: ({ workspace }) =>
      workspace.inspirationEntries.map(({ id, title, type, tags, content }) => ({
        id,
        title,
        facts: { type, tags: tags.join(', ') },
        text: content,
      })),
  },
  knowledge: {
    heading: 'Knowledge',
    entries: ({ knowledgeDocuments }) => knowledgeDocuments.map(documentEntry),
    readable: ({ visibleDocuments }) => visibleDocuments.map(documentEntry),
  },
  deconstruction_library: {
    heading: 'Deconstruction Library',
    entries: ({ visibleDocuments }) => visibleDocuments.filter(isReferenceDocument).map(documentEntry),
  },
  workflow_documents: { heading: 'Workflow Documents', entries: workflowEntries },
  project_constraints: {
    heading: 'Project Constraints',
    entries: ({ visibleDocuments }) => visibleDocuments.filter(isProjectConstraint).map(documentEntry),
  },
} satisfies Record<string, DataModule>

/** Found by the search and read by `read_chapter`. The material must hold the bodies. */
export const CHAPTER_MODULE: DataModule = {
  heading: 'Chapters',
  entries: ({ workspace }) =>
    workspace.chapters.map((chapter) => {
      const text = getPlainTextFromEditorContent(chapter.content)
      const summary = toldPlot(workspace, chapter, text)
      return { id: chapter.id, title: chapter.title, facts: { summary }, text }
    }),
}

export const readableEntries = (module: DataModule, material: ProjectMaterial) =>
  (module.readable ?? module.entries)(material)

export function factLines({ facts = {} }: DataEntry): string[] {
  return Object.entries(facts).flatMap(([label, value]) => (value ? `${label}: ${value}` : []))
}

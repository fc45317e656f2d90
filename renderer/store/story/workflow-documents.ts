import type { WorkflowDocument, WorkflowDocumentKey } from '@shared/outline/types'
import { normalizeWorkflowDocuments } from '@shared/outline/workflow-documents'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { nowIso } from '@shared/values'
import type { StoreCore } from '../core'
import { resolveVolumeId, updateById } from '../core/lists'

interface WorkflowDocumentChange {
  key: WorkflowDocumentKey
  content?: string
}

/** A document that holds only its placeholder lines keeps just its heading before the entry. */
function withEntry({ title, content }: WorkflowDocument, entryTitle: string, body: string): string {
  const heading = content.split('\n')[0] || `# ${title.replace(/\.md$/i, '')}`
  const isPlaceholder = isPlaceholderWorkflowDocument({ content })
  return `${isPlaceholder ? heading : content.trim()}\n\n## ${entryTitle}\n${body}\n`
}

/** The working files of a volume, such as the writing plan and the pending hooks. */
export function createWorkflowDocuments({ state, workspaces, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, volumeId: string, update: (documents: WorkflowDocument[]) => WorkflowDocument[]) {
    changeProject(projectId, (held) => ({
      ...held,
      outlineVolumes: updateById(held.outlineVolumes, volumeId, (volume) => ({
        ...volume,
        workflowDocuments: update(volume.workflowDocuments),
      })),
    }))
  }

  /** No id means the volume on show. A deleted volume's text never lands in another one. */
  function updateWorkflowDocuments(
    volumeId: string,
    changes: readonly WorkflowDocumentChange[],
    projectId = selectedProjectId.value,
  ): void {
    if (changes.length === 0) return
    const { outlineVolumes } = workspaces.getProjectWorkspace(projectId)
    const contents = new Map(changes.map(({ key, content }) => [key, content]))
    function update(document: WorkflowDocument): WorkflowDocument {
      const content = contents.get(document.key) ?? document.content
      return content === document.content ? document : { ...document, content, updatedAt: nowIso() }
    }
    const targetId = volumeId || resolveVolumeId(outlineVolumes, state.activeWorkflowVolumeId.value)
    change(projectId, targetId, (documents) => normalizeWorkflowDocuments(documents).map(update))
  }

  function updateWorkflowDocument(volumeId: string, key: WorkflowDocumentKey, content: string, projectId?: string) {
    updateWorkflowDocuments(volumeId, [{ key, content }], projectId)
  }

  function appendWorkflowDocumentEntry(
    volumeId: string,
    key: WorkflowDocumentKey,
    entryTitle: string,
    text: string,
    projectId = selectedProjectId.value,
  ): void {
    const body = text.trim()
    if (!body) return
    const update = (document: WorkflowDocument) =>
      document.key === key
        ? { ...document, content: withEntry(document, entryTitle, body), updatedAt: nowIso() }
        : document
    change(projectId, volumeId, (documents) => documents.map(update))
  }

  return { updateWorkflowDocument, updateWorkflowDocuments, appendWorkflowDocumentEntry }
}

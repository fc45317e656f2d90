import { useAppStore } from '@renderer/store'
import { isAuditReport } from '@shared/knowledge/audit-report'
import { isProjectKnowledgeSource } from '@shared/knowledge/documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { computed } from 'vue'

const newestBy = (time: 'createdAt' | 'updatedAt') => (a: KnowledgeDocument, b: KnowledgeDocument) =>
  b[time].localeCompare(a[time])

export function useProjectDocuments() {
  const store = useAppStore()
  const own = computed(() =>
    store
      .getProjectKnowledgeDocuments(store.selectedProjectId, [])
      .filter(({ sourceType }) => isProjectKnowledgeSource(sourceType)),
  )
  return {
    auditReports: computed(() => own.value.filter(isAuditReport).sort(newestBy('createdAt'))),
    knowledgeDocuments: computed(() => own.value.filter((entry) => !isAuditReport(entry)).sort(newestBy('updatedAt'))),
  }
}

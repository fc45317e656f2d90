import type { StoreState } from './state'

export type SnapshotRevision = ReturnType<typeof createSnapshotRevision>

/** Tells whether a snapshot has anything new to carry. State is only ever replaced, so identity is enough. */
export function createSnapshotRevision(state: StoreState) {
  const parts = [
    state.theme,
    state.projects,
    state.selectedProjectId,
    state.projectWorkspaces,
    state.knowledgeDocuments,
    state.referenceWorks,
    state.appSettings,
    state.coverWorkbenchHistory,
  ]
  const read = () => parts.map((part) => part.value)
  let seen = read()
  let revision = 0
  let ignoredDepth = 0

  function current(): number {
    const values = read()
    if (values.some((value, index) => value !== seen[index])) revision += 1
    seen = values
    return revision
  }

  /** For a change that a mutation carries or that storage already holds. */
  function ignoring(change: () => void): void {
    if (ignoredDepth === 0) current()
    ignoredDepth += 1
    try {
      change()
    } finally {
      ignoredDepth -= 1
    }
    seen = read()
  }

  return { current, ignoring }
}

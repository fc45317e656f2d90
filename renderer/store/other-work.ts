import type { AppStore } from '@renderer/store'

/** What is told of a work, with its title when another one is open by then. */
export function inItsWork({ projects, selectedProjectId }: AppStore, projectId: string, text: string): string {
  const other = projectId !== selectedProjectId && projects.find(({ id }) => id === projectId)
  return other ? `《${other.title}》${text}` : text
}

/** Whether the value may name a project's folder: one path segment that means the same on every file system. */
export function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z\d][\w-]{0,127}$/.test(value)
}

/** Names the asset folder of the cover workbench, whose pictures belong to no project. */
export const LIBRARY_PROJECT_ID = 'global'

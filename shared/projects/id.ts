/**
 * Whether the value may name a project and its folder: one path segment that means the same on every file system, and no
 * name that every object has a member for, since works are looked up by their ids.
 */
export function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z\d][\w-]{0,127}$/.test(value) && !(value in {})
}

/** Names the asset folder of the cover workbench, whose pictures belong to no project. */
export const LIBRARY_PROJECT_ID = 'global'

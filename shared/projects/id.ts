/** Whether the value may name a project's folder: one path segment that means the same on every file system. */
export function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z\d][\w-]{0,127}$/.test(value)
}

/** What could not be written into this browser, which may be full or keep nothing. */
const missing = new Set<string>()

export function notePutAside(what: string, isWritten: boolean): void {
  if (isWritten) missing.delete(what)
  else missing.add(what)
}

/** Whether all that is not saved yet waits in this browser. */
export const isPutAside = (): boolean => missing.size === 0

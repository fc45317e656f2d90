// Of a long book a prompt takes a part only. What the work at hand speaks of belongs to it.

/** The nearest first: what the author asks and edits, then what stands around it. */
export type WorkTexts = readonly (string | null | undefined)[]

/** How near a record with these names is: by the first text that names it, then by how often. 0 when none does. */
export function nearnessIn(work: WorkTexts): (...names: string[]) => number {
  return (...names) => {
    for (const [index, text] of work.entries()) {
      const count = names.reduce((sum, name) => (name && text ? sum + text.split(name).length - 1 : sum), 0)
      if (count > 0) return work.length - index - 1 / (count + 1)
    }
    return 0
  }
}

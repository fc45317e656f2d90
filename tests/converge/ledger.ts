// What the studios were told, kept outside them.
import type { Records } from './records'

export const KINDS = {
  character: { entityType: 'character', member: 'description' },
  prop: { entityType: 'prop_item', member: 'description' },
  chapter: { entityType: 'chapter', member: 'content' },
} as const
export type Kind = keyof typeof KINDS

interface Write {
  author: number
  /** Undefined deletes the record. */
  value: string | undefined
  /** What the author had before him. */
  before: string | undefined
  /** Not known until the host has answered the save, or been killed before that. */
  acknowledged?: boolean
}

export interface Entry {
  projectId: string
  kind: Kind
  id: string
  writes: Write[]
  /** Texts that a chapter has kept as versions. They go with it when somebody deletes it. */
  versions?: string[]
}

export const keyOf = ({ kind, id }: Pick<Entry, 'kind' | 'id'>) => `${KINDS[kind].entityType}:${id}`

/** Where a chapter's text may be found when another has won. */
export interface Archive {
  holds(text: string): boolean
}

export function createLedger() {
  const entries: Entry[] = []

  function faultOf(entry: Entry, found: string | undefined, archive: Archive): string[] {
    const { writes, kind } = entry
    const authors = new Set(writes.map(({ author }) => author))
    const lastAcknowledged = writes.findLastIndex(({ acknowledged }) => acknowledged)
    const allowed = authors.size > 1 ? writes : writes.slice(Math.max(0, lastAcknowledged))
    const faults: string[] = []
    if (writes.length > 0 && lastAcknowledged >= 0 && !allowed.some(({ value }) => value === found)) {
      const by = authors.size > 1 ? `${authors.size} authors` : 'one author'
      faults.push(
        `written by ${by}, holds ${found ?? 'nothing'}, not ${allowed.map(({ value }) => value).join(' or ')}`,
      )
    }
    if (kind !== 'chapter') return faults
    const replaced = writes.filter(
      ({ value, acknowledged }, index) =>
        acknowledged &&
        value !== undefined &&
        value !== found &&
        !writes.slice(index + 1).some(({ before }) => before === value),
    )
    const isKept = ({ value = '' }: Write) => archive.holds(value)
    const wasDeleted = writes.some(({ value }) => value === undefined)
    const wentWithIt = ({ value = '' }: Write) => wasDeleted && entry.versions?.includes(value)
    const lost = replaced.filter((write) => !isKept(write) && !wentWithIt(write))
    entry.versions = [...(entry.versions ?? []), ...replaced.filter(isKept).map(({ value = '' }) => value)]
    return [...faults, ...lost.map(({ value, author }) => `the text ${value} of author ${author} is nowhere`)]
  }

  return {
    entries,
    add(projectId: string, kind: Kind, id: string): Entry {
      const entry: Entry = { projectId, kind, id, writes: [] }
      entries.push(entry)
      return entry
    },
    /** The host has answered the save of all that this author has written, or will never do so. */
    settle(author: number, acknowledged: boolean): void {
      const open = entries.flatMap(({ writes }) => writes).filter((write) => write.acknowledged === undefined)
      for (const write of open) if (write.author === author) write.acknowledged = acknowledged
    },
    faultsIn: (projectId: string, records: Records, archive: Archive): string[] =>
      entries
        .filter((entry) => entry.projectId === projectId)
        .flatMap((entry) => {
          const found = records.get(keyOf(entry))?.payload[KINDS[entry.kind].member]
          const value = typeof found === 'string' ? found : undefined
          return faultOf(entry, value, archive).map((fault) => `${projectId} ${keyOf(entry)}: ${fault}`)
        }),
  }
}

export type Ledger = ReturnType<typeof createLedger>

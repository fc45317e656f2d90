import { readFile, rename } from 'node:fs/promises'
import { logError } from '@main/support/log-error'
import { isMissing, unlessMissing } from '@main/support/missing'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { isActiveOutboxEntry, type PlanABridgeEvent, type PlanADiagnostic } from '@shared/external-jobs/types'
import { asList, asRecord, nowIso, parseJson } from '@shared/values'
import { diagnostic } from './diagnostic'
import { apiError } from './errors'
import { MAX_PENDING_OUTBOX_ENTRIES } from './limits'
import { isValidDiagnostic, isValidOrder, isValidOutboxEntry, type PlanAOutboxEntry } from './outbox-entry'
import type { PlanAOrder } from './types'

/** Each change writes the whole file. */
const MAX_DIAGNOSTICS = 200

export interface PlanAOutboxJournal {
  version: 1
  entries: readonly PlanAOutboxEntry[]
  diagnostics: readonly PlanADiagnostic[]
  /** What was paid for, until it is an entry or has failed. */
  orders: readonly PlanAOrder[]
}

interface JournalOptions {
  outboxPath: string
  /** How many entries stay that nothing happens to any more. */
  terminalLimit: number
  writeJournal(outboxPath: string, journal: PlanAOutboxJournal): Promise<void>
  emit(event: PlanABridgeEvent): void
  /** Nothing will ask for the file any more. */
  discardOutput(outputPath: string): Promise<void>
}

export type OutboxJournal = ReturnType<typeof createOutboxJournal>

/** The outputs on their way to the backend, in memory and on disk. */
export function createOutboxJournal({ outboxPath, terminalLimit, writeJournal, emit, discardOutput }: JournalOptions) {
  let journal: PlanAOutboxJournal = { version: 1, entries: [], diagnostics: [], orders: [] }
  let initialization: Promise<void> | undefined
  let reserved = 0
  const writes = createKeyedSerialQueue()

  function persistJournal(): Promise<void> {
    const written = journal
    return writes.run('', () => writeJournal(outboxPath, written))
  }

  const otherOrders = (jobId: string) => journal.orders.filter((order) => order.jobId !== jobId)

  function addDiagnostic(added: PlanADiagnostic): void {
    journal = { ...journal, diagnostics: [...journal.diagnostics, added].slice(-MAX_DIAGNOSTICS) }
  }

  async function pruneTerminalEntries(): Promise<void> {
    const terminal = journal.entries.filter((entry) => !isActiveOutboxEntry(entry))
    if (terminal.length <= terminalLimit) return
    const oldestFirst = terminal.toSorted((a, b) => Date.parse(a.updatedAt) - Date.parse(b.updatedAt))
    const removed = new Set(oldestFirst.slice(0, terminal.length - terminalLimit))
    journal = { ...journal, entries: journal.entries.filter((entry) => !removed.has(entry)) }
    await persistJournal()
    for (const { outputPath } of removed) await discardOutput(outputPath)
  }

  async function tellOfRecovery(detail: string, terminalState: PlanADiagnostic['terminalState']): Promise<void> {
    const found = diagnostic({
      executionMode: 'jimeng_local',
      phase: 'outbox_persist',
      failureClassification: 'confirmed_pre_submit_failure',
      detail,
      terminalState,
    })
    addDiagnostic(found)
    await persistJournal()
    emit({ type: 'diagnostic', diagnostic: found })
  }

  async function recover(): Promise<void> {
    const text = await unlessMissing(readFile(outboxPath, 'utf8'))
    if (text === undefined) return
    const { version, entries, diagnostics, orders } = asRecord(parseJson(text))
    if (version !== 1 || !Array.isArray(entries) || !Array.isArray(diagnostics)) {
      await rename(outboxPath, `${outboxPath}.corrupt.${Date.now()}`).catch((error) => {
        if (!isMissing(error)) throw error
      })
      return tellOfRecovery('Corrupt outbox journal was quarantined during recovery', 'journal_quarantined')
    }
    journal = {
      version: 1,
      entries: entries.filter(isValidOutboxEntry),
      diagnostics: diagnostics.filter(isValidDiagnostic),
      orders: asList(orders).filter(isValidOrder),
    }
    if (journal.entries.length < entries.length) {
      await tellOfRecovery('Malformed outbox entries were skipped during journal recovery', 'journal_entry_skipped')
    } else await pruneTerminalEntries()
  }

  return {
    /** Reads the file once. After a failure the next call tries again. */
    initialize(): Promise<void> {
      initialization ??= recover().catch((error) => {
        initialization = undefined
        throw error
      })
      return initialization
    },
    entries: () => journal.entries,
    persistJournal,
    add(entry: PlanAOutboxEntry): void {
      journal = { ...journal, entries: [...journal.entries, entry], orders: otherOrders(entry.jobId) }
    },
    orders: () => journal.orders,
    /** Before it is made: afterwards may be too late. */
    noteOrder(order: PlanAOrder): Promise<void> {
      journal = { ...journal, orders: [...otherOrders(order.jobId), order] }
      return persistJournal()
    },
    /** Nothing comes of it any more. */
    async forgetOrder(jobId: string): Promise<void> {
      const orders = otherOrders(jobId)
      if (orders.length === journal.orders.length) return
      journal = { ...journal, orders }
      await persistJournal().catch((error) => logError('[plan-a] 任务记录写入失败：', error))
    },
    /** Answers the entry as it is now. */
    update(entryId: string, changes: Partial<PlanAOutboxEntry>): PlanAOutboxEntry {
      const updated = { ...this.get(entryId), ...changes, updatedAt: nowIso() }
      journal = { ...journal, entries: journal.entries.map((entry) => (entry.entryId === entryId ? updated : entry)) }
      return updated
    },
    get(entryId: string): PlanAOutboxEntry {
      const found = journal.entries.find((entry) => entry.entryId === entryId)
      if (!found) throw apiError('The upload outbox has no such entry', { dispatched: false })
      return found
    },
    /** Nothing depends on a diagnostic, so a failure to write it is only logged. The next write has it, too. */
    async recordDiagnostic(added: PlanADiagnostic): Promise<void> {
      addDiagnostic(added)
      await persistJournal().catch((error) => logError('[plan-a] 任务记录写入失败：', error))
    },
    /** Holds a place for an output that is still to be made. The function answered gives it back. */
    reserveOutboxEntry(): () => void {
      if (journal.entries.filter(isActiveOutboxEntry).length + reserved >= MAX_PENDING_OUTBOX_ENTRIES) {
        throw apiError('Plan A upload outbox is full', { code: 'OUTBOX_FULL', dispatched: false })
      }
      reserved++
      let isHeld = true
      return () => {
        if (isHeld) reserved--
        isHeld = false
      }
    },
    settled: writes.settled,
  }
}

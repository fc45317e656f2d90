import { inTransaction, openDatabase, type SqliteDatabase } from '../../support/sqlite'
import { expandTargetedReading } from './alias-search'
import type { LongTextStoreApi } from './api'
import { failAttempt, recordAttemptUsage, setAttemptState } from './attempts'
import { getReadingParts, keepProgress, saveReadingCheckpoint, stageReadingPart } from './checkpoints'
import { claim, claimDispatchedUnit, prepareDispatch } from './claims'
import { createStoreContext, type Store } from './context'
import * as control from './control'
import { createJob } from './create-job'
import * as queries from './queries'
import { commitResult, retryCommit, stageResult } from './results'
import { replaceUnsentIntegration, retryUnit } from './retry'
import { getLentRegistry } from './reuse'
import { acknowledgeReview, getPublication, recordPublication } from './review'
import { SCHEMA } from './schema'
import { addUnits } from './units'

export type LongTextDecompositionStore = LongTextStoreApi & { close(): void }

function openJobDatabase(dbPath: string): SqliteDatabase {
  const db = openDatabase(dbPath, { busyTimeoutMs: 0 })
  try {
    db.pragma('journal_mode = WAL')
    // The mark that a request was sent must outlive a power cut, or the request is paid for twice.
    db.pragma('synchronous = FULL')
    // The text of a deleted project must not stay in the file's free pages.
    db.pragma('secure_delete = ON')
    inTransaction(db, () => db.exec(SCHEMA))
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

export function openLongTextStore(dbPath: string): LongTextDecompositionStore {
  const db = openJobDatabase(dbPath)
  const store = createStoreContext(db)

  function direct<Input, Output>(operation: (store: Store, input: Input) => Output) {
    return (input: Input) => operation(store, input)
  }
  function atomic<Input, Output>(operation: (store: Store, input: Input) => Output) {
    return (input: Input) => store.transaction(() => operation(store, input))
  }

  return {
    getSummary: direct(queries.getSummary),
    authorize: direct(queries.authorize),
    listJobs: direct(queries.listJobs),
    getSourceIndex: direct(queries.getSourceIndex),
    validateSource: direct(queries.validateSource),
    isReadFrom: direct(queries.isReadFrom),
    locateAssets: direct(queries.locateAssets),
    getUnit: direct(queries.getUnit),
    listUnits: direct(queries.listUnits),
    getUnitInput: direct(queries.getUnitInput),
    listAttempts: direct(queries.listAttempts),
    getAttemptDiagnostic: direct(queries.getAttemptDiagnostic),
    getResult: direct(queries.getResult),
    listResults: direct(queries.listResults),
    listEvents: direct(queries.listEvents),
    getReadingParts: direct(getReadingParts),
    getLentRegistry: direct(getLentRegistry),
    getPublication: direct(getPublication),

    createJob: atomic(createJob),
    addUnits: atomic(addUnits),
    expandTargetedReading: atomic(expandTargetedReading),
    retryUnit: atomic(retryUnit),
    replaceUnsentIntegration: atomic(replaceUnsentIntegration),
    claim: atomic(claim),
    prepareDispatch: atomic(prepareDispatch),
    claimDispatchedUnit: atomic(claimDispatchedUnit),
    setAttemptState: atomic(setAttemptState),
    recordAttemptUsage: atomic(recordAttemptUsage),
    failAttempt: atomic(failAttempt),
    stageResult: atomic(stageResult),
    commitResult: atomic(commitResult),
    retryCommit: atomic(retryCommit),
    stageReadingPart: atomic(stageReadingPart),
    saveReadingCheckpoint: atomic(saveReadingCheckpoint),
    keepProgress: atomic(keepProgress),
    lowerModelLimits: atomic(control.lowerModelLimits),
    resume: atomic(control.resume),
    pause: atomic(control.pause),
    finishPause: atomic(control.finishPause),
    cancel: atomic(control.cancel),
    recover: atomic(control.recover),
    block: atomic(control.block),
    finish: atomic(control.finish),
    recordPublication: atomic(recordPublication),
    acknowledgeReview: atomic(acknowledgeReview),

    // One statement, followed by a checkpoint, which cannot run inside a transaction.
    deleteProject: direct(control.deleteProject),
    close: () => void db.close(),
  }
}

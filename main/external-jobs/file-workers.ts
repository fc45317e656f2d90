import { notBuilt } from './not-built'

/** In lower-case hex; off the event loop. */
export const streamingSha256: (path: string) => Promise<string> = notBuilt

/** Leaves the old or the new journal whole on disk, whatever happens. */
export const writeJournalInWorker: (outboxPath: string, journal: unknown) => Promise<void> = notBuilt

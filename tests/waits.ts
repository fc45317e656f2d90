// The runner's own waits give up after one second, which a busy machine can take for anything.
import { vi } from 'vitest'
import { PATIENCE_MS } from './patience'

const PATIENCE = { timeout: PATIENCE_MS, interval: 10 }

/** Resolves once `check` no longer throws. */
export const waitFor = <T>(check: () => T | Promise<T>) => vi.waitFor(check, PATIENCE)

/** Resolves with the first truthy value that `read` gives. */
export const waitUntil = <T>(read: () => T | Promise<T>) => vi.waitUntil(read, PATIENCE)

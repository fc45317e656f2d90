import { notBuilt } from './not-built'

/** The submit id that the key had before, or nothing when it is new. */
export const registerIdempotency: (key: string, submitId: string) => string | undefined = notBuilt

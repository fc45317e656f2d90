/** How long a test waits for one thing. It only ends a hung test: on a busy machine a sound one is slow, not red. */
export const PATIENCE_MS = 240_000

import { notBuilt } from './not-built'
import type { JimengSidecarTask } from './task'

/** Starts the cancellation at the service, once for a task, and returns at once. */
export const requestUpstreamVideoCancellation: (task: JimengSidecarTask) => void = notBuilt

/*
 * Gathers the chapters of a request over several messages and runs its command when that arrives.
 * Each message is answered under its id, with a result only after the command.
 */
import type { ExtractionChapter } from '@shared/extraction/view'
import { createExtractionWorkerHandler } from './handler'

const handle = createExtractionWorkerHandler()
/** By request, the chapters that have come before it. */
const arrived = new Map<number, ExtractionChapter[]>()

self.onmessage = ({ data: { id, command, chapters } }) => {
  const all = chapters && [...(arrived.get(id) ?? []), ...chapters]
  if (command) arrived.delete(id)
  else arrived.set(id, all)
  self.postMessage({ id, ...(command && handle({ command, chapters: all })) })
}

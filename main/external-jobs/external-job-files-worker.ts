// Outputs of several hundred megabytes are hashed, and journals written, while the host goes on.
import { parentPort, workerData } from 'node:worker_threads'
import { writePrivateFile } from '@main/support/atomic-file'
import { hashFile } from '@main/support/file-digests'
import { errorCode, errorMessage } from '@shared/values'
import type { FileTask, FileTaskAnswer } from './file-workers'

async function run(task: FileTask): Promise<string> {
  if ('digestOf' in task) return hashFile(task.digestOf)
  await writePrivateFile(task.outboxPath, JSON.stringify(task.journal))
  return ''
}

const answer: FileTaskAnswer = await run(workerData as FileTask).then(
  (result) => ({ result }),
  (error) => ({ error: errorMessage(error), code: errorCode(error) }),
)
parentPort?.postMessage(answer)

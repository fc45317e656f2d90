import { startWorker } from '@main/support/workers'

export type FileTask = { digestOf: string } | { outboxPath: string; journal: object }
export type FileTaskAnswer = { result: string } | { error: string; code: string }

function runFileTask(task: FileTask, name: string, failure: string): Promise<string> {
  return new Promise((resolve, reject) => {
    startWorker('external-jobs/external-job-files-worker', { workerData: task })
      .once('message', (answer: FileTaskAnswer) => {
        if ('result' in answer) resolve(answer.result)
        else reject(Object.assign(new Error(answer.error || failure), { code: answer.code }))
      })
      .once('error', reject)
      // After an answer this says nothing.
      .once('exit', (code) => reject(new Error(`${name} worker exited with code ${code}`)))
  })
}

/** The SHA-256 of a file, in lower-case hex. */
export function streamingSha256(path: string): Promise<string> {
  return runFileTask({ digestOf: path }, 'Streaming file digest', 'Streaming file digest failed')
}

/** Leaves the old or the new journal whole on disk. */
export async function writeJournalInWorker(outboxPath: string, journal: object): Promise<void> {
  await runFileTask({ outboxPath, journal }, 'Outbox journal', 'Outbox journal persistence failed')
}

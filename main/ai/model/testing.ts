import { readFile } from 'node:fs/promises'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiSettingsInput } from '@shared/ai/types'
import type { ReplacedWritingLine } from '@shared/cloud/types'
import { asRecord } from '@shared/values'
import { onTestFinished } from 'vitest'
import { createAiLog, promptLogPath } from './ai-log'
import { createModelClient } from './client'

export const WRITING_PATH = '/api/desktop/writing/llm'

/** A model client that is signed in to a local cloud; both end with the running test. */
export async function startModelClient() {
  const { cloud, client } = await startSignedIn()
  const directory = temporaryDirectory()
  const consoleLines: string[] = []
  const print = (line: string) => consoleLines.push(line)
  const log = createAiLog(directory, { info: print, error: print })
  onTestFinished(log.settled)
  const replacedLines: ReplacedWritingLine[] = []
  const tellReplacedLine = (line: ReplacedWritingLine) => void replacedLines.push(line)
  const model = createModelClient({ cloud: client, log, defaultBaseUrl: cloud.url, tellReplacedLine })

  return {
    cloud,
    client,
    model,
    replacedLines,
    consoleLines,
    /** Settings as the runner prepares them for a task on this line. */
    async settingsFor(line: string, task: AiTaskKind = 'chapter-audit', more: AiSettingsInput = {}) {
      const settings: AiSettingsInput = { model: line, modelSelectionMode: 'manual', ...more }
      await model.prepareAiTaskModelRuntime({ task, settings, context: {} })
      return model.normalizeSettings(settings)
    },
    /** The model requests that reached the cloud, without their envelopes. */
    sentBodies: () => cloud.requestsTo(WRITING_PATH).map(({ body }) => asRecord(body.requestBody)),
    async readLog(): Promise<string> {
      await log.settled()
      return readFile(promptLogPath(directory), 'utf8')
    },
  }
}

import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import { registerAccountChannels } from '@main/cloud/channels'
import { startSignedIn } from '@main/cloud/testing'
import { temporaryDirectory } from '@main/support/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import type { AiRunRecord } from '@shared/knowledge/types'
import type { LongTextAnswer, LongTextCommand, LongTextStartInput } from '@shared/long-text-decomposition/commands'
import type { LongTextAccess, LongTextJobSummary } from '@shared/long-text-decomposition/records'
import { aPayload } from '@shared/testing/builders'
import { waitUntil } from '@tests/waits'
import { onTestFinished } from 'vitest'
import { accessOf, isUnderWay } from './runtime/context'
import { startLongText } from './start'

export const chaptersOf = (...texts: string[]) =>
  texts.map((text, at) => ({ id: `c${at + 1}`, title: `第${at + 1}章`, text }))

/** The channel over a real utility process, a real workspace and a local cloud. All end with the running test. */
export async function startTestLongText(cloudOptions?: Parameters<typeof startSignedIn>[0]) {
  const referenceWorks = [{ id: 'work', title: '雾港', source: '', notes: '', fileName: '', metadata: {} }]
  const [{ cloud, client }, workspace] = await Promise.all([
    startSignedIn(cloudOptions),
    openSeededWorkspace({ ...aPayload(), referenceWorks }),
  ])
  const { channels } = workspace
  const runs = new Map<string, AiRunRecord>()
  const longText = startLongText({
    channels,
    userDataDir: temporaryDirectory(),
    workspace: workspace.store,
    cloud: client,
    log: { logAiStreamLifecycle() {} },
    getActiveCloudSkillRoots: async () => [],
    assertProjectInScope: async () => {},
    emitAiRunEvent: ({ meta }) => void runs.set(meta.id, meta),
  })
  registerAccountChannels(channels, client, longText.withScopeTransition, async () => [])
  onTestFinished(longText.lifecycle.stop)

  async function ask<const Command extends LongTextCommand>(command: Command): Promise<LongTextAnswer<Command>> {
    const answer = await channels.invoke('longTextDecomposition', command)
    if (!answer.success) throw new Error(answer.error)
    return answer.result as LongTextAnswer<Command>
  }

  const atRest = (access: LongTextAccess): Promise<LongTextJobSummary> =>
    waitUntil(() => ask({ operation: 'get', ...access }).then((job) => !isUnderWay(job) && job))

  async function start(input: Partial<LongTextStartInput>, model?: string) {
    const whole = { projectId: 'p1', title: '雾港', goals: ['characters', 'scenes', 'props'] as const, ...input }
    const access = accessOf(await ask({ operation: 'start', input: whole, settings: { model } }))
    const { chapters } = input
    return {
      access,
      atRest: () => atRest(access),
      units: async () => (await ask({ operation: 'units', ...access, limit: 200 })).items,
      pause: () => ask({ operation: 'pause', ...access }),
      resume: (retryUnknown = false) =>
        ask({ operation: 'resume', ...access, chapters, retryUnknown }).then(() => atRest(access)),
      retry: (unitId: string, skips = false) =>
        ask({ operation: 'retry', ...access, chapters, unitId, skips }).then(() => atRest(access)),
    }
  }

  return {
    ...workspace,
    cloud,
    longText,
    runs,
    ask,
    start,
    requests: (taskType: string) => cloud.requests.filter((request) => request.taskType === taskType),
    writeReference(text: string): void {
      const path = referenceNovelPath(workspace.dataDirectory, 'work')
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, text)
    },
  }
}

import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { buildDeepSeekCodexModelCatalog } from '@main/ai/model/deepseek-catalog'
import type { CloudClient } from '@main/cloud/client'
import { currentBillingProject } from '@main/cloud/headers'
import type { AiLog } from '@main/ports/model'
import { quitError } from '@main/support/stop-reasons'
import { createGate } from '@shared/async/gate'
import { abortable } from '@shared/async/waits'
import { getErrorMessage } from '@shared/logging/error-message'
import { type BootstrapCloud, createCodexBootstrap } from './bootstrap'
import { buildCodexConfig } from './config'
import { runCodexExecProcess } from './exec'
import { stageManagedCodexArtifacts, writeJobFile } from './job-files'
import { createJobFolder, removeJobFolder } from './job-folders'
import { createCodexRuntime } from './runtime'
import type { CodexRuntimeArtifact } from './runtime-artifacts'
import { openTextLine } from './text-line'
import type { CodexRunResult, ManagedCodexTask, RunManagedCodexTask } from './types'

const MAX_CONCURRENT_RUNS = 2

export interface CodingAgentOptions {
  userDataDir: string
  env: NodeJS.ProcessEnv
  cloud: BootstrapCloud & Pick<CloudClient, 'billingProjectRequestHeaders' | 'assertCloudPresent'>
  log: Pick<AiLog, 'logAiStreamLifecycle'>
  artifacts?: readonly CodexRuntimeArtifact[]
}

interface CodingAgent {
  runManagedCodexTask: RunManagedCodexTask
  /** Ends every run and a download, and resolves when their folders are gone. */
  stop(): Promise<void>
}

/** The managed coding agent: an outside tool that works for one turn in a folder of its own, which goes with the run. */
export function createCodingAgent({ userDataDir, env, cloud, log, artifacts }: CodingAgentOptions): CodingAgent {
  const stopping = new AbortController()
  const runtimeRoot = join(userDataDir, 'codex-runtime')
  const { resolveVqCodexRuntime } = createCodexRuntime({ runtimeRoot, env, artifacts, stopped: stopping.signal })
  const fetchCodexBootstrap = createCodexBootstrap(cloud)
  const permits = createGate(MAX_CONCURRENT_RUNS)
  /** Those that wait for a permit included. */
  const runs = new Set<Promise<unknown>>()
  let activeCodexRuns = 0

  /** Writes all that the agent finds in its folder. */
  async function prepareJob(folder: string, task: ManagedCodexTask, model: string, proxyBaseUrl: string) {
    const { systemPrompt, images, outputSchema, reasoningEffort } = task
    const codexHome = join(folder, 'home')
    const cwd = join(folder, 'workspace')
    const temporaryFolder = join(folder, 'tmp')
    for (const path of [codexHome, cwd, temporaryFolder]) await mkdir(path)
    const staged = await stageManagedCodexArtifacts(folder, images, outputSchema)
    const instructionsPath = join(folder, 'system-instructions.md')
    await writeJobFile(instructionsPath, systemPrompt)
    const catalog = buildDeepSeekCodexModelCatalog(model)
    const modelCatalogPath = catalog && join(codexHome, 'models.json')
    if (modelCatalogPath) await writeJobFile(modelCatalogPath, catalog)
    const httpHeaders = await cloud.billingProjectRequestHeaders(currentBillingProject())
    const config = { model, proxyBaseUrl, httpHeaders, instructionsPath, reasoningEffort, modelCatalogPath }
    await writeJobFile(join(codexHome, 'config.toml'), buildCodexConfig(config))
    return { ...staged, codexHome, cwd, temporaryFolder, outputLastMessagePath: join(folder, 'last-message.txt') }
  }

  async function runInFolder(folder: string, task: ManagedCodexTask, signal: AbortSignal): Promise<CodexRunResult> {
    const { modelKey, userPrompt: prompt, handlers } = task
    // Nobody may cancel what other runs are waiting for as well.
    const [command, bootstrap] = await abortable(
      Promise.all([resolveVqCodexRuntime(), fetchCodexBootstrap(modelKey)]),
      signal,
    )
    const model = bootstrap.defaultModel
    const line = await openTextLine(bootstrap, cloud)
    try {
      const job = await prepareJob(folder, task, model, line.baseUrl)
      const started = { modelKey, model, activeCodexRuns, maxConcurrent: MAX_CONCURRENT_RUNS }
      log.logAiStreamLifecycle('codex-runtime-started', started)
      const startedAt = Date.now()
      const result = await runCodexExecProcess({ ...job, command, prompt, apiToken: line.token, env, signal, handlers })
      log.logAiStreamLifecycle('codex-runtime-completed', {
        modelKey,
        model,
        elapsedMs: Date.now() - startedAt,
        textChars: result.finalText.length,
        threadId: result.threadId ?? '',
      })
      return result
    } finally {
      await line.close()
    }
  }

  async function runWithPermit(task: ManagedCodexTask, signal: AbortSignal): Promise<CodexRunResult> {
    const { modelKey, handlers } = task
    const startedAt = Date.now()
    activeCodexRuns += 1
    let folder = ''
    try {
      folder = await createJobFolder(userDataDir)
      handlers.onAgentStatus('正在准备 Codex Runtime...', 0, 3)
      return await runInFolder(folder, task, signal)
    } catch (error) {
      const elapsedMs = Date.now() - startedAt
      log.logAiStreamLifecycle('codex-runtime-failed', { modelKey, elapsedMs, error: getErrorMessage(error) })
      throw error
    } finally {
      if (folder) await removeJobFolder(folder)
      activeCodexRuns -= 1
    }
  }

  return {
    async runManagedCodexTask(task) {
      const modelKey = task.modelKey.trim()
      if (!modelKey) throw new Error('Codex Runtime 缺少受控模型标识')
      const signal = task.signal ? AbortSignal.any([task.signal, stopping.signal]) : stopping.signal
      const run = permits.run(() => runWithPermit({ ...task, modelKey }, signal), signal)
      runs.add(run)
      try {
        return await run
      } catch (error) {
        throw error instanceof Error ? error : new Error('Codex 任务已取消')
      } finally {
        runs.delete(run)
      }
    },
    async stop() {
      stopping.abort(quitError())
      await Promise.allSettled(runs)
    },
  }
}

import type { LifecycleSteps } from '@main/app/lifecycle'
import type { RunSplitWithImages } from '@main/ports/split-images'
import { removeAbandonedJobs } from './job-folders'
import type { ImageWorkspace } from './script-split/attachments'
import type { SplitModel } from './script-split/run'
import type { CodingAgentOptions } from './service'
import type { RunManagedCodexTask } from './types'

interface CodingAgentSubject {
  runManagedCodexTask: RunManagedCodexTask
  runSplitWithImages: RunSplitWithImages
  lifecycle: LifecycleSteps
}

export function startCodingAgent(
  options: CodingAgentOptions & { workspace: ImageWorkspace; model: SplitModel },
): CodingAgentSubject {
  async function load() {
    const [{ createCodingAgent }, { createScriptSplitWithImages }] = await Promise.all([
      import('./service'),
      import('./script-split/run'),
    ])
    const agent = createCodingAgent(options)
    return { ...agent, ...createScriptSplitWithImages({ ...options, ...agent }) }
  }
  let loading: ReturnType<typeof load> | undefined
  const loaded = () => (loading ??= load())

  return {
    runManagedCodexTask: async (task) => (await loaded()).runManagedCodexTask(task),
    runSplitWithImages: async (params, choice) => (await loaded()).runSplitWithImages(params, choice),
    lifecycle: {
      start: () => removeAbandonedJobs(options.userDataDir),
      stop: async () => (await loading)?.stop(),
    },
  }
}

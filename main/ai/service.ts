import type { HostChannels } from '@main/channels/types'
import { registerAuxiliaryChannels } from './channels/auxiliary-channels'
import { registerPromptChannel } from './channels/prompt-channel'
import type { ScreenplayArtifactStore } from './channels/screenplay-artifacts'
import { registerSpiralChannels } from './channels/spiral-channels'
import { registerStoryStateChannels } from './channels/story-state-channels'
import { registerStreamChannels } from './channels/stream-channels'
import { registerTaskChannels } from './channels/task-channels'
import { createRunRelay, type RunRelayOptions } from './runner/run-relay'
import { createRunningWork } from './runner/running-work'
import { createTaskRunner, type TaskRunnerOptions } from './runner/task-runner'

export interface AiServiceOptions
  extends Omit<TaskRunnerOptions, 'work' | 'relay'>,
    Pick<RunRelayOptions, 'storeAiRun' | 'archiveRunOutput'>,
    ScreenplayArtifactStore {
  channels: HostChannels
}

export type AiService = ReturnType<typeof createAiService>

/** Registers the AI channels, and answers what the rest of the host may ask of the AI. */
export function createAiService(options: AiServiceOptions) {
  const work = createRunningWork()
  const relay = createRunRelay(options)
  const runner = createTaskRunner({ ...options, work, relay })
  const shared = { ...options, work, relay, runner, log: options.model.log }

  registerTaskChannels(shared)
  registerPromptChannel(shared)
  registerStreamChannels(shared)
  registerAuxiliaryChannels(shared)
  registerSpiralChannels(shared)
  registerStoryStateChannels(shared)

  return {
    /** The caller records the run, with `recordRun`. */
    runAiTask: runner.runAiTask,
    runStreamingAgentTask: runner.runStreamingAgentTask,
    recordRun: relay.recordRun,
    emitAiRunEvent: relay.emitAiRunEvent,
    withCancellableAiTask: work.withCancellableAiTask,
    closeAiBackgroundForQuit: work.stopAll,
    forceCloseAiBackgroundForQuit: work.abortAll,
  }
}

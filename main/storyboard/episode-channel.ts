import type { AiService } from '@main/ai/service'
import type { HostChannels } from '@main/channels/types'
import { asText } from '@shared/values'
import type { EpisodeStoryboardPorts } from './episode-storyboard'

interface ChannelOptions extends EpisodeStoryboardPorts {
  channels: HostChannels
  ai: EpisodeStoryboardPorts['ai'] & Pick<AiService, 'withCancellableAiTask'>
}

export function registerEpisodeStoryboardChannel({ channels, ...ports }: ChannelOptions): void {
  channels.handle('makeEpisodeStoryboard', (request, { windowId }) => {
    const taskId = asText(request.taskId)
    let told = 0
    function onProgress(completed: number): void {
      if (completed > told) channels.send(windowId, 'onEpisodeStoryboardProgress', { taskId, completed })
      told = completed
    }
    // Nothing comes before this: a cancellation may follow at once.
    return ports.ai.withCancellableAiTask(taskId, async (signal) => {
      const { makeEpisodeStoryboard } = await import('./episode-storyboard')
      const result = await makeEpisodeStoryboard(ports, request, { signal, onProgress })
      return { success: true as const, result }
    })
  })
}

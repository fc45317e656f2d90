/*
 * Connects page requests to the model port and the artifact store, each run inside answer, so that
 * a failure, including missing settings, comes back as success: false with a message instead of a
 * rejection.
 */
import type { HostChannels } from '@main/channels/types'
import type { ModelPort } from '@main/ports/model'
import { answer, requireSettings } from './answer'
import { type ScreenplayArtifactStore, saveScreenplayArtifact } from './screenplay-artifacts'

interface AuxiliaryChannelOptions extends ScreenplayArtifactStore {
  channels: HostChannels
  model: ModelPort
}

export function registerAuxiliaryChannels(options: AuxiliaryChannelOptions): void {
  const { channels, model } = options

  channels.handle('testAiConnection', (settings) =>
    answer('testAiConnection', () => model.testAiConnection(requireSettings(settings))),
  )

  channels.handle('fetchModels', () => answer('fetchModels', () => model.fetchModels()))

  channels.handle('fetchImageModels', (settings) =>
    answer('fetchImageModels', () => model.fetchImageModels(requireSettings(settings))),
  )

  // The options are passed whole because they are themselves the artifact store.
  channels.handle('saveScreenplayArtifact', (request) =>
    answer('saveScreenplayArtifact', () => saveScreenplayArtifact(options, request)),
  )
}

import { createEmitter, type Emitter } from '../emitter'
import type { UpdateInfo, Updater, UpdaterEvents, UpdaterSettings } from '../types'

export interface MemoryUpdater extends Updater {
  readonly state: {
    settings?: UpdaterSettings
    /** What a check finds; with an error it fails. */
    feed?: UpdateInfo | Error
    checks: number
    installs: Parameters<Updater['quitAndInstall']>[0][]
  }
  /** Plays the download. */
  emit: Emitter<UpdaterEvents>['emit']
}

/** An updater without a feed or an installer, for tests of the host. */
export function createMemoryUpdater(): MemoryUpdater {
  const { on, emit } = createEmitter<UpdaterEvents>()
  const state: MemoryUpdater['state'] = { checks: 0, installs: [] }
  return {
    on,
    emit,
    state,
    configure(settings) {
      state.settings = settings
    },
    async checkForUpdates() {
      const { feed } = state
      if (!feed) return undefined
      state.checks++
      emit('checking-for-update', undefined)
      if (feed instanceof Error) {
        emit('error', feed)
        throw feed
      }
      emit('update-available', feed)
      return feed
    },
    quitAndInstall: (options) => void state.installs.push(options),
  }
}

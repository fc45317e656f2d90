import type { ManagedCloudImageDelivery, ManagedImageOutput } from './images/types'
import type { ManagedSeedanceOutputState, VideoOutputPlace } from './video/types'

/** What the routes of one gateway remember between requests. Each route keeps its own maps in bounds. */
export class GatewayMemory {
  /** By the path that the canvas was given. */
  readonly managedImageOutputsByPath = new Map<string, ManagedImageOutput>()
  /** By delivery token. */
  readonly managedCloudImageDeliveries = new Map<string, ManagedCloudImageDelivery>()
  /** By playback path. */
  readonly managedSeedanceOutputsByPath = new Map<string, ManagedSeedanceOutputState>()
  /** Recoveries under way, by playback path. */
  readonly managedSeedanceOutputRecoveriesByPath = new Map<string, Promise<ManagedSeedanceOutputState>>()
  /** Where the results of a submitted task go, by `videoTaskKey`. */
  readonly managedSeedanceTaskContexts = new Map<string, VideoOutputPlace>()

  /** A stopped gateway's image paths are void, because its token is part of them. */
  forgetImages(): void {
    this.managedImageOutputsByPath.clear()
    this.managedCloudImageDeliveries.clear()
  }
}

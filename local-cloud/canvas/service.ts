import type { Speaker } from '../audio/speaker'
import type { Route } from '../route'
import { canvasRoutes } from '../routes/canvas'
import { canvasMediaRoutes } from '../routes/canvas-media'
import { mediaKitRoutes } from '../routes/media-kit'
import { videoTaskRoutes } from '../routes/video-tasks'
import type { StateStore } from '../state'
import type { SignedAddresses } from '../sync/signed-addresses'
import type { TaskEvents } from '../task-events'
import { createFilmer } from '../video-tasks/filmer'
import { createVideoTasks } from '../video-tasks/jobs'
import type { UpstreamOptions } from '../writing/upstream-options'
import { defaultMediaCatalog } from './catalog'
import { createCanvasMedia } from './media'
import { createCanvasUploads } from './uploads'

interface CanvasServiceOptions {
  store: StateStore
  dataDir?: string
  addresses: SignedAddresses
  events: TaskEvents
  paintedBy: string
  speaker: Speaker
  filmUpstream?: UpstreamOptions
}

/** What the canvas has made here: its models, its uploads and its videos. */
export function createCanvasService({ store, dataDir, addresses, events, ...makers }: CanvasServiceOptions) {
  const { paintedBy, speaker, filmUpstream } = makers
  const media = createCanvasMedia(addresses, dataDir)
  const uploads = createCanvasUploads(store, media)
  const filmer = createFilmer(filmUpstream, media.readAddress)
  const videoTasks = createVideoTasks(store, filmer, media, events)
  const catalog = defaultMediaCatalog({
    ...{ paintedBy, filmedBy: filmer.name, spokenBy: speaker.name },
    ...{ filmsFromOneFrame: filmUpstream !== undefined, speaksWithVoices: speaker.hasVoices },
  })
  const routes: Route[] = [
    ...canvasRoutes(catalog, uploads, speaker),
    ...canvasMediaRoutes(media),
    ...videoTaskRoutes(videoTasks),
    ...mediaKitRoutes(videoTasks, uploads),
  ]
  return { catalog, videoTasks, routes }
}

/*
 * Puts together the object that gives the page its platform functions in a browser. One context is
 * made first and handed to every group of members, so they share their requests, session and
 * subscriptions. The groups are then merged by spreading, which makes their order matter wherever
 * two define the same name.
 */
import { HOST_EVENTS, type PlatformApi } from '@shared/channels'
import type { WebEditionApi } from '@shared/channels/web-edition'
import { createAccountMembers } from './account'
import { createAiMembers } from './ai'
import { createArchiveMembers } from './archives'
import { createWebAssetExtraction } from './asset-extraction/runner'
import { createExternalJobMembers } from './canvas/external-jobs'
import { createCanvasMembers } from './canvas/members'
import { createCoReadingMembers } from './co-reading'
import { createActionMembers } from './core/actions'
import { createWebContext, type WebAdapterOptions } from './core/context'
import { createCoverMembers } from './images/covers'
import { createEpisodeImageMembers } from './images/episode-images'
import { createImageGenerationMembers } from './images/generation'
import { createStoredImageMembers } from './images/stored'
import { createKnowledgeMembers } from './knowledge'
import type { OwnMembers } from './members'
import { createServiceMembers } from './services'
import { createShellMembers } from './shell'
import { createStoryboardTaskMembers } from './storyboard-tasks'
import { createVoiceMembers } from './voices'
import { createWritingMembers } from './writing'

type WebPlatformAdapter = Partial<PlatformApi> & WebEditionApi

/** Stands behind `platformApi` in a browser. One is made per page. */
export function createWebPlatformAdapter(options?: WebAdapterOptions): WebPlatformAdapter {
  const context = createWebContext(options)
  // Each name in `HOST_EVENTS` becomes a function that subscribes a listener under that name and
  // returns what `subscribe` returns.
  const listeners = Object.keys(HOST_EVENTS).map((name) => [
    name,
    (listener: (payload: unknown) => void) => context.subscribe(name, listener),
  ])
  // Kept in a variable because the service members below work with this same object, besides its
  // being spread into `own`.
  const writing = createWritingMembers(context)
  const own: OwnMembers = {
    platform: 'web',
    ...createAccountMembers(context),
    ...writing,
    ...createAiMembers(context),
    ...createImageGenerationMembers(context),
    ...createStoredImageMembers(context),
    ...createCoverMembers(context),
    ...createEpisodeImageMembers(context),
    ...createVoiceMembers(context),
    ...createKnowledgeMembers(context),
    ...createArchiveMembers(context),
    assetExtraction: createWebAssetExtraction(context),
    ...createCoReadingMembers(context),
    ...createStoryboardTaskMembers(context),
    ...createCanvasMembers(context),
    ...createExternalJobMembers(context),
    ...createServiceMembers(context, writing),
    ...createShellMembers(context),
  }
  // The last one wins: a member in `own` replaces an action of the same name, and an action
  // replaces an event function. A member that is present but `undefined` replaces too.
  return { ...Object.fromEntries(listeners), ...createActionMembers(context), ...own }
}

import { HOST_EVENTS, type PlatformApi } from '@shared/channels'
import type { WebEditionApi } from '@shared/channels/web-edition'
import { createAccountMembers } from './account'
import { createAiMembers } from './ai'
import { createArchiveMembers } from './archives'
import { createActionMembers } from './core/actions'
import { createWebContext, type WebAdapterOptions } from './core/context'
import { createExtractionMembers } from './extraction'
import { createKnowledgeMembers } from './knowledge'
import { createMediaMembers } from './media'
import { createServiceMembers } from './services'
import { createShellMembers } from './shell'
import { createStoryboardMembers } from './storyboards'
import { createWritingMembers } from './writing'

type WebPlatformAdapter = Partial<PlatformApi> & WebEditionApi

/** Stands behind `platformApi` in a browser. One is made per page. */
export function createWebPlatformAdapter(options?: WebAdapterOptions): WebPlatformAdapter {
  const context = createWebContext(options)
  const listeners = Object.keys(HOST_EVENTS).map((name) => [
    name,
    (listener: (payload: unknown) => void) => context.subscribe(name, listener),
  ])
  const writing = createWritingMembers(context)
  return {
    platform: 'web',
    ...Object.fromEntries(listeners),
    ...createActionMembers(context),
    ...createAccountMembers(context),
    ...writing,
    ...createAiMembers(context),
    ...createMediaMembers(context),
    ...createKnowledgeMembers(context),
    ...createArchiveMembers(context),
    ...createExtractionMembers(context),
    ...createStoryboardMembers(context),
    ...createServiceMembers(context, writing),
    ...createShellMembers(context),
  }
}

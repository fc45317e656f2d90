import type { WebContext } from './core/context'
import { createCoverMembers } from './images/covers'
import { createEpisodeImageMembers } from './images/episode-images'
import { createImageGenerationMembers } from './images/generation'
import { createStoredImageMembers } from './images/stored'
import type { MembersOf } from './members'
import { createVoiceMembers } from './voices'

export function createMediaMembers(context: WebContext): MembersOf<'media'> {
  return {
    ...createImageGenerationMembers(context),
    ...createStoredImageMembers(context),
    ...createCoverMembers(context),
    ...createEpisodeImageMembers(context),
    ...createVoiceMembers(context),
  }
}

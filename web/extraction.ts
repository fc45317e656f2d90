/*
 * Gathers the extraction members of the web interface: an asset extraction runner and the
 * co-reading members, built on one shared context.
 */
import { createWebAssetExtraction } from './asset-extraction/runner'
import { createCoReadingMembers } from './co-reading'
import type { WebContext } from './core/context'
import type { MembersOf } from './members'

export function createExtractionMembers(context: WebContext): MembersOf<'extraction'> {
  return { assetExtraction: createWebAssetExtraction(context), ...createCoReadingMembers(context) }
}

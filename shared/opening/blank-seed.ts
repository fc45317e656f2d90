import { nowIso } from '@shared/values'
import { seedChaptersFromOutline, seedOutlineItem, seedProject, seedVolume, seedWorldviewEntries } from './seed-records'
import type { ProjectBootstrap, ProjectWorkspaceSeed, WizardValues } from './types'

/** The skeleton of a project made without an opening: one volume and its first chapter. */
export function createProjectWorkspaceSeed(values: WizardValues, bootstrap: ProjectBootstrap = {}) {
  const volume = seedVolume(values, {}, 0)
  const outlineItems = (bootstrap.outlineItems ?? []).map((item, index) =>
    seedOutlineItem(values, item, index, volume.id),
  )
  return {
    project: seedProject(values),
    worldviewEntries: seedWorldviewEntries(bootstrap.worldviewEntries ?? [], nowIso()),
    characters: [],
    outlineVolumes: [volume],
    outlineItems,
    chapters: seedChaptersFromOutline(values, outlineItems, volume.id),
  } satisfies ProjectWorkspaceSeed
}

/*
 * Joins the members for exports, imports and archive migration into one object for the web
 * adapter.
 */
import { createLegacyImportMembers } from './archive-migration/legacy-import'
import { createMigrationMembers } from './archive-migration/migration'
import { createArchiveSpaces } from './archive-migration/spaces'
import type { WebContext } from './core/context'
import { createExportMembers } from './exports'
import { createImportMembers } from './imports'
import type { WebMembers } from './members'

export function createArchiveMembers(context: WebContext) {
  // Both ways of importing share this one registry. A space is known only to the registry that
  // listed it, so a second one would refuse it as changed.
  const spaces = createArchiveSpaces(context)
  const { listArchiveMigrations, isArchiveMigrationSpaceCurrent } = spaces
  return {
    ...createExportMembers(context),
    ...createImportMembers(context),
    listArchiveMigrations,
    isArchiveMigrationSpaceCurrent,
    onArchiveMigrationSessionReset: (listener) => context.onSessionReset(listener),
    ...createMigrationMembers(context, spaces),
    ...createLegacyImportMembers(context, spaces),
  } satisfies WebMembers
}

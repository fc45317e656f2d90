// A teammate's program may be newer. What it writes beside the members that are known here must outlive this one.
import { join } from 'node:path'
import { startArchives } from '@main/archives/start'
import { writeFiles } from '@main/skills/testing'
import { temporaryDirectory } from '@main/support/testing'
import type { CharacterRecord } from '@shared/characters/types'
import { FULL_LIBRARY } from '@shared/testing/full-library'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { expect, it } from 'vitest'
import { edit, openOnTwoMachines, retrySync } from './testing'

const KINDS = [
  'worldviewEntries',
  'characters',
  'organizations',
  'characterRelationships',
  'organizationMemberships',
  'sceneFamilies',
  'sceneLocations',
  'propItems',
  'inspirationEntries',
  'outlineVolumes',
  'outlineItems',
  'chapters',
  'chapterVersions',
  'globalAssistantSessions',
  'plotThreads',
] as const satisfies (keyof ProjectWorkspace)[]

const newer = <T extends object>(record: T) => ({ ...record, weather: ['暴雨'] })
const newerCharacter = (character: CharacterRecord) =>
  newer({
    ...character,
    appearanceVariants: character.appearanceVariants.map(newer),
    voiceReference: character.voiceReference && newer(character.voiceReference),
    voiceReferenceHistory: character.voiceReferenceHistory.map(newer),
  })

/** The records that have lost it. */
function poorer(workspace: ProjectWorkspace): string[] {
  const parts = workspace.characters.flatMap(({ appearanceVariants, voiceReference, voiceReferenceHistory }) => [
    ...appearanceVariants,
    ...(voiceReference ? [voiceReference] : []),
    ...voiceReferenceHistory,
  ])
  const records = [...KINDS.flatMap((kind): { id: string }[] => workspace[kind]), ...parts]
  expect(parts.length).toBeGreaterThan(3)
  return records.filter((record) => !('weather' in record)).map(({ id }) => id)
}

it('members that only a newer release knows outlive the cloud, an edit on another machine, and an archive', async () => {
  const book = FULL_LIBRARY.workspaces.p1!
  const records = Object.fromEntries(KINDS.map((kind) => [kind, book[kind].map(newer)]))
  const workspace = { ...book, ...records, characters: book.characters.map(newerCharacter) }
  const { a, b } = await openOnTwoMachines('personal', { ...FULL_LIBRARY, workspaces: { p1: workspace } })
  // A card is sent once its files are.
  const files = JSON.stringify(workspace).match(/assets\/[^"]+/g) ?? []
  writeFiles(b.dataDirectory, Object.fromEntries(files.map((file) => [file, file])))
  await edit(b, ({ workspaces }) => {
    for (const record of KINDS.flatMap((kind): object[] => workspaces.p1![kind]))
      for (const field of ['name', 'title', 'role', 'type'])
        if (field in record) Reflect.set(record, field, `${Reflect.get(record, field)}，改`)
  })
  for (const machine of [b, a]) await retrySync(machine)
  const here = (await a.stored()).workspaces.p1!
  expect(here.sceneLocations[0]!.name).toMatch(/，改$/)
  expect(poorer(here)).toEqual([])

  const filePath = join(temporaryDirectory(), 'book.pvan')
  const dialogs = { openFiles: async () => [filePath], saveFile: async () => filePath, message: async () => 1 }
  const backups = { createWorkspaceDatabaseSafetyBackup: async () => '' }
  startArchives({ channels: a.channels, dialogs, workspace: a.store, backups })
  await a.channels.invoke('exportProjectArchive', { projectId: 'p1' })
  const copy = await a.channels.invoke('importProjectArchive', { filePath })
  if (!copy.success) throw new Error(copy.error)
  expect(poorer((await a.stored()).workspaces[copy.selectedProjectId]!)).toEqual([])
})

// What a request for an opening says of records that its author has deleted or renamed, so that nothing is written in vain.
import { tellingFormerNames } from '@shared/characters/former-names'
import type { AssetDeletions, DeletedAsset } from '@shared/extraction/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { asTie, describeTie } from './known-material'
import { byName, byTitle } from './merge-records'
import { createPersonFinder } from './references'

/** Of each kind the latest. */
const TOLD_OF_EACH = 40

type Deletion = keyof AssetDeletions

/** What is there again, or goes without saying, isn't told. */
function deletedOf(type: Deletion, { assetExtractionState }: ProjectWorkspace, isTold: (one: DeletedAsset) => boolean) {
  const deleted: DeletedAsset[] = Object.values(assetExtractionState.deleted?.[type] ?? {})
  return deleted
    .filter(isTold)
    .sort((one, other) => other.deletedAt.localeCompare(one.deletedAt))
    .slice(0, TOLD_OF_EACH)
}

function deletedLabels(workspace: ProjectWorkspace): [kind: string, names: string[]][] {
  const { characters, organizations, worldviewEntries, plotThreads, characterRelationships } = workspace
  const personNamed = createPersonFinder(characters)
  const isIn = (keys: string[]) => (one: DeletedAsset) => !keys.includes(byName(one))
  const ids = new Set(characters.map(({ id }) => id))
  const isOfCast = (one: DeletedAsset) => {
    const { fromCharacterId: from, toCharacterId: to, type } = asTie(one)
    const isThere = characterRelationships.some(
      (tie) => tie.fromCharacterId === from && tie.toCharacterId === to && tie.type === type,
    )
    return ids.has(from) && ids.has(to) && !isThere
  }
  const namesOf = (type: Deletion, isTold: (one: DeletedAsset) => boolean) =>
    deletedOf(type, workspace, isTold).map(({ name }) => name)
  return [
    ['角色', namesOf('characters', ({ name }) => !personNamed(name))],
    ['组织', namesOf('organizations', isIn(organizations.map(byName)))],
    [
      '关系',
      deletedOf('characterRelationships', workspace, isOfCast).map((tie) => describeTie(asTie(tie), characters)),
    ],
    ['设定', namesOf('worldviewEntries', isIn(worldviewEntries.map(byTitle)))],
    ['线索', namesOf('plotThreads', isIn(plotThreads.map(byTitle)))],
  ]
}

function renamedLabels({ characters, organizations, worldviewEntries, plotThreads }: ProjectWorkspace): string[] {
  const formerNamesOf = tellingFormerNames(characters)
  const renamed = [
    ...characters.map((one) => [one.name, formerNamesOf(one)] as const),
    ...organizations.map(({ name, formerNames = [] }) => [name, formerNames] as const),
    ...[...worldviewEntries, ...plotThreads].map(({ title, formerNames = [] }) => [title, formerNames] as const),
  ]
  return renamed.flatMap(([name, former]) => (former.length > 0 ? `${former.join('、')} → ${name}` : []))
}

/** Blank when the author has done neither. */
export function describeAuthorChanges(workspace: ProjectWorkspace): string {
  const deleted = deletedLabels(workspace).flatMap(([kind, names]) =>
    names.length > 0 ? `${kind}：${names.join('、')}` : [],
  )
  const renamed = renamedLabels(workspace).slice(0, TOLD_OF_EACH)
  return [
    deleted.length > 0 && `作者已经删去这些内容，不要再写进来：${deleted.join('；')}。`,
    renamed.length > 0 && `作者已经改名，只用新名：${renamed.join('；')}。`,
  ]
    .filter(Boolean)
    .join('\n')
}

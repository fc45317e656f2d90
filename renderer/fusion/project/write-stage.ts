// Writes the material of a stage into the open project, where an earlier one and the author's own may be already.
import type { AppStore } from '@renderer/store'
import { changeRecord } from '@renderer/store/change-record'
import type { Change } from '@shared/changes/types'
import { tagsWithForm } from '@shared/characters/asked-form'
import { deletionTest } from '@shared/extraction/deletions'
import type { FusionReverseStageId } from '@shared/fusion/types'
import { isSameTie, type Tie } from '@shared/opening/known-material'
import { bindRelationships, createPersonFinder } from '@shared/opening/references'
import type { WorkflowDocumentKey } from '@shared/outline/types'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { finiteNumber, recordList, scalarText, scalarTextList, textFields, type UnknownRecord } from '@shared/values'
import { REVERSE_STAGE_LABELS } from './reverse-stages'

/**
 * A record that is there already gets what was derived anew, without what its author has changed since. One that this
 * stage has not written is the author's own, and one that it has written and that is gone he has deleted.
 */
function write<Fields extends object>(
  held: { id: string } | undefined,
  { own, base }: { own: Fields; base: Fields | undefined },
  create: (fields: Fields) => unknown,
  change: (id: string, change: Change<Fields>) => unknown,
): void {
  if (held && base) change(held.id, { base, own })
  else if (!held && !base) create(own)
}

const personFields = (person: UnknownRecord) => textFields(person, 'name', 'role', 'description')
const entryFields = (entry: UnknownRecord) => textFields(entry, 'type', 'title', 'content')
const organizationFields = (one: UnknownRecord) => textFields(one, 'name', 'type', 'description', 'motto')
const relationshipFields = (tie: UnknownRecord) => ({
  ...textFields(tie, 'fromName', 'toName', 'type', 'description'),
  intensity: finiteNumber(tie.intensity) ?? 50,
})

/** The next answer may name the same two the other way round. One that tells both ways means two ties. */
function asNamedBefore<Named extends Tie>(tie: Named, earlier: readonly Tie[], offered: readonly Tie[]): Named {
  const turned = { ...tie, fromCharacterId: tie.toCharacterId, toCharacterId: tie.fromCharacterId }
  const has = (ties: readonly Tie[], one: Tie) => ties.some((other) => isSameTie(other, one))
  return !has(earlier, tie) && has(earlier, turned) && !has(offered, turned) ? turned : tie
}

/** Those of the stage whom the author has deleted: they stay away, unless he takes them back. */
export function deletedPeopleIn(store: AppStore, { characters }: UnknownRecord, written: UnknownRecord = {}): string[] {
  const { assetExtractionState, characters: cast } = store.getProjectWorkspace(store.selectedProjectId)
  const isDeleted = deletionTest('characters', assetExtractionState.deleted)
  const personNamed = createPersonFinder(cast)
  const earlier = new Set(recordList(written.characters).map((person) => personFields(person).name))
  return recordList(characters)
    .map(personFields)
    .filter(
      (person) => person.name && !cast.some(({ name }) => name.trim() === person.name) && !personNamed(person.name),
    )
    .filter((person) => earlier.has(person.name) || isDeleted(person))
    .map(({ name }) => name)
}

function writePeople(
  store: AppStore,
  { characters, relationships }: UnknownRecord,
  written: UnknownRecord,
  leftOut: readonly string[],
): void {
  const { selectedProjectId: projectId, characterRelationships: present } = store
  const ids = new Map(store.characters.map(({ id, name }) => [name.trim(), id]))
  const idOf = (name: string) => ids.get(name) ?? createPersonFinder(store.characters)(name)?.id
  const earlierPeople = recordList(written.characters).map(personFields)
  const takenBack = new Set<string>()
  // Each new one is listed first.
  for (const person of recordList(characters).toReversed()) {
    const own = personFields(person)
    const id = idOf(own.name)
    const tags = tagsWithForm(scalarTextList(person.tags), person.form).map((label) => ({ label }))
    const base = earlierPeople.find(({ name }) => name === own.name)
    if (!own.name || leftOut.includes(own.name)) continue
    write(
      id === undefined ? undefined : { id },
      { own, base: id === undefined ? undefined : base },
      (fields) => {
        const created = store.createCharacter({ ...fields, tags })
        ids.set(own.name, created)
        takenBack.add(created)
      },
      (held, change) => changeRecord(store, { projectId, list: 'characters', id: held }, change, { late: 'yields' }),
    )
  }
  const bind = (ties: unknown) => bindRelationships(recordList(ties).map(relationshipFields), store.characters).bound
  // A tie that went with somebody comes back with him.
  const earlier = bind(written.relationships).filter(
    ({ fromCharacterId, toCharacterId }) => !takenBack.has(fromCharacterId) && !takenBack.has(toCharacterId),
  )
  const offered = bind(relationships)
  for (const tie of offered) {
    const own = asNamedBefore(tie, earlier, offered)
    const isSame = (it: (typeof present)[number] | typeof own) => isSameTie(it, own)
    write(present.find(isSame), { own, base: earlier.find(isSame) }, store.createCharacterRelationship, (id, change) =>
      changeRecord(store, { projectId, list: 'characterRelationships', id }, change, { late: 'yields' }),
    )
  }
}

function writeWorld(store: AppStore, payload: UnknownRecord, written: UnknownRecord): void {
  const { selectedProjectId: projectId, worldviewEntries, organizations } = store
  const earlierEntries = recordList(written.worldviewEntries).map(entryFields)
  // Each new one is listed first.
  for (const own of recordList(payload.worldviewEntries).map(entryFields).toReversed()) {
    const isSame = ({ type, title }: { type: string; title: string }) => type === own.type && title === own.title
    const base = earlierEntries.find(isSame)
    // Under another title it still has the text that the stage gave it.
    const renamed = worldviewEntries.find(({ content }) => content !== '' && content === base?.content)
    write(worldviewEntries.find(isSame) ?? renamed, { own, base }, store.createWorldviewEntry, (id, change) =>
      changeRecord(store, { projectId, list: 'worldviewEntries', id }, change, { late: 'yields' }),
    )
  }
  const earlierOrganizations = recordList(written.organizations).map(organizationFields)
  for (const own of recordList(payload.organizations).map(organizationFields).toReversed()) {
    const isSame = ({ name }: { name: string }) => name === own.name
    write(
      organizations.find(isSame),
      { own, base: earlierOrganizations.find(isSame) },
      store.createOrganization,
      (id, change) => changeRecord(store, { projectId, list: 'organizations', id }, change, { late: 'yields' }),
    )
  }
}

/** What the author was shown, and what still reads as he has written it, or is gone as he has left it. */
export function keptCardsIn(
  { characters, organizations, worldviewEntries }: AppStore,
  payload: UnknownRecord,
): string[] {
  const texts = new Set([
    ...[...characters, ...organizations].map(({ description }) => description),
    ...worldviewEntries.map(({ content }) => content),
  ])
  return [payload.characters, payload.organizations, payload.worldviewEntries]
    .flatMap(recordList)
    .filter(({ description, content = description }) => scalarText(content) && !texts.has(scalarText(content)))
    .map(({ name, title = name }) => scalarText(title))
}

/** The working files of a volume, as a stage fills them. */
function documentsOf(id: FusionReverseStageId, payload: UnknownRecord): [key: WorkflowDocumentKey, text: string][] {
  const text = (name: string) => scalarText(payload[name])
  if (id === 'audit') return [['findings', JSON.stringify(payload, null, 2)]]
  const setting = [
    `核心梗概：${text('premise')}`,
    `核心冲突：${text('coreConflict')}`,
    `情绪曲线：${text('emotionCurve')}`,
    `结局逻辑：${text('endingLogic')}`,
  ]
  return [
    ['current_status', text('synopsis')],
    ['novel_setting', setting.join('\n')],
  ]
}

/** The text with other lines in the place of these, where they still stand. */
function replaceLines(text: string, before: string, now: string): string | undefined {
  const lines = `\n${text}\n`
  if (!before || !lines.includes(`\n${before}\n`)) return undefined
  return lines.replace(`\n${before}\n`, () => `\n${now}\n`).slice(1, -1)
}

/** What the stage has written before is replaced. A file in which only others have written gets an entry more. */
function writeDocuments(
  store: AppStore,
  id: FusionReverseStageId,
  payload: UnknownRecord,
  written: UnknownRecord | undefined,
): void {
  const [volume] = store.outlineVolumes
  const earlier = new Map(written && documentsOf(id, written))
  for (const [key, text] of documentsOf(id, payload)) {
    const held = volume?.workflowDocuments.find((document) => document.key === key)
    const present = held && !isPlaceholderWorkflowDocument(held) ? held.content : ''
    const content = present.trim() ? replaceLines(present, earlier.get(key) ?? '', text) : text
    if (content !== undefined) store.updateWorkflowDocument(volume?.id ?? '', key, content)
    else if (present !== text)
      store.appendWorkflowDocumentEntry(volume?.id ?? '', key, `反推${REVERSE_STAGE_LABELS[id]}`, text)
  }
}

/** `written` is what the stage has written before, and `leftOut` names the people who stay away. */
export function writeStage(
  store: AppStore,
  id: FusionReverseStageId,
  payload: UnknownRecord,
  written?: UnknownRecord,
  leftOut = id === 'characters' ? deletedPeopleIn(store, payload, written) : [],
): void {
  const text = (name: string) => scalarText(payload[name])
  const writers: Record<FusionReverseStageId, () => void> = {
    characters: () => writePeople(store, payload, written ?? {}, leftOut),
    story: () => writeDocuments(store, id, payload, written),
    world: () => writeWorld(store, payload, written ?? {}),
    positioning: () => {
      if (text('genre')) store.updateProject(store.selectedProjectId, { genre: text('genre') })
    },
    title: () => {
      if (text('selectedTitle')) store.updateProject(store.selectedProjectId, { title: text('selectedTitle') })
    },
    audit: () => writeDocuments(store, id, payload, written),
  }
  writers[id]()
}

// The ten lists of a proposal. Cards, review texts, reading back and applying all follow from this table.
import type { AppStore } from '@renderer/store'
import { volumeOfNumber } from '@renderer/store/item-places'
import { highestFirst } from '@shared/ai/context-budget'
import { extractEpisodeKey } from '@shared/assistant/episode-key'
import { comparableName, findNamed, findOutlineByTitle, type Named } from '@shared/assistant/named-records'
import {
  CONSTRAINT_WEIGHT_NAMES,
  type ItemList,
  isConstraintLocked,
  readConstraintWeight,
  withoutEmptyFields,
} from '@shared/assistant/proposals'
import { withoutAsides } from '@shared/chapters/outline-summary'
import { aliasesInTags } from '@shared/characters/aliases'
import { isPlaceholderDescription } from '@shared/extraction/review/rows'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { findVolume, volumeNumberOf } from '@shared/outline/find-volume'
import { withPresentRanges } from '@shared/outline/moved-numbers'
import { insertIntoStory, numberOf, unitNumberOf, volumesCountOn } from '@shared/outline/next-number'
import type { OutlineVolume } from '@shared/outline/types'
import { formatVolumeLabel } from '@shared/outline/volumes'
import { DEFAULT_CHAPTER_WORD_TARGET, DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET } from '@shared/outline/word-targets'
import { isGivenVolumeTitle } from '@shared/stand-ins/outline'
import { volumeNameOf } from '@shared/text/headings'
import { listed } from '@shared/text/listed'
import { collapseWhitespace } from '@shared/text/plain-text'
import { isBareUnitName } from '@shared/text/unit-names'
import { withNumber } from '@shared/text/unit-titles'
import {
  asRecord,
  cutText,
  groupBy,
  isRecord,
  scalarText,
  scalarTextList,
  trimmedList,
  type UnknownRecord,
} from '@shared/values'

/** Fields as the author reads them. Only one that he has emptied is blank. */
export type FieldTexts = Partial<Record<string, string>>

/** A record of the project. */
export interface Target extends Named {
  id: string
  /** Tells it from others of its title. */
  place?: string
  record: object
}

export interface Category {
  name: string
  /** By field, in the order of the review text. The first field names an item. */
  labels: Record<string, string>
  /** Of a new item. */
  required: string[]
  /** A new item goes to the top of its list. */
  listsNewFirst?: boolean
  /** What the selector of a target says. */
  placeholder?: string
  targets(store: AppStore): Target[]
  /** An item's texts, with the names of other records as the project has them. */
  resolve?(store: AppStore, texts: FieldTexts): FieldTexts
  /** All who may be meant. */
  find(targets: Target[], title: string, texts: FieldTexts): Target[]
  /** Gives a new item its place, where nobody has named one. `titles` holds those that the proposal changes, by their ids. */
  placer?(store: AppStore, titles: ReadonlyMap<string, string>): (texts: FieldTexts) => FieldTexts
  /** `isOfProposal` tells what the same proposal has made. */
  create(store: AppStore, texts: FieldTexts, isOfProposal: (id: string) => boolean): void
  update?(store: AppStore, id: string, texts: FieldTexts): void
  remove?(store: AppStore, id: string): void
  /** Once all are written: this one has another number. */
  renumbered?(store: AppStore, id: string): void
}

const splitList = (text = '') => trimmedList(text.split(/[、,，\n]/))
const titled = <Titled extends { id: string; title: string }>(record: Titled) => ({
  id: record.id,
  title: record.title,
  record,
})
const named = (record: { id: string; name: string }): Target => ({ id: record.id, title: record.name, record })

const WORD_TARGETS = [DEFAULT_CHAPTER_WORD_TARGET, DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET]

/** Whether nothing is lost with the text. */
export const saysNothing = (text: string) => isPlaceholderDescription(text) || WORD_TARGETS.includes(text.trim())

function fieldText(value: unknown): string {
  if (typeof value === 'boolean') return value ? '是' : '否'
  if (!Array.isArray(value)) return withoutAsides(scalarText(value))
  return scalarTextList(value.map((entry) => (isRecord(entry) ? entry.label : entry))).join('、')
}

/** Stored items are as some producer wrote them, so nothing of their shape is relied on. */
export function textsOf(record?: object): FieldTexts {
  const texts = Object.entries(asRecord(record)).map(([name, value]) => [name, fieldText(value)])
  return Object.fromEntries(texts.filter(([, text]) => text))
}

const PLACE_LENGTH = 24

/** Namesakes are told apart by what is written of them. */
function toldApart(targets: readonly Target[], textsOf: (record: UnknownRecord) => unknown[]): Target[] {
  const namesakes = groupBy(targets, ({ title }) => comparableName(title))
  return targets.map((target) => {
    if (namesakes.get(comparableName(target.title))?.length === 1) return target
    const text = collapseWhitespace(
      trimmedList(textsOf(asRecord(target.record)))
        .filter((text) => !saysNothing(text))
        .join('，'),
    )
    return { ...target, place: cutText(text || '没有内容', PLACE_LENGTH, '…') }
  })
}

/** Stands for the scope that constraints have unless they name another. */
const WHOLE_PROJECT = '整个项目'

const constraintTexts = (texts: FieldTexts): FieldTexts => ({
  ...texts,
  ...(texts.scope === 'project' && { scope: WHOLE_PROJECT }),
  ...(texts.weight && { weight: CONSTRAINT_WEIGHT_NAMES[readConstraintWeight(texts.weight)] }),
})

const writeConstraint = (store: AppStore, { reason, keywords, scope, weight, locked, ...texts }: FieldTexts) =>
  store.upsertProjectConstraint({
    ...{ title: '', content: '', ...texts },
    summary: reason || texts.content,
    keywords: splitList(keywords),
    scope: scope === WHOLE_PROJECT ? 'project' : scope,
    weight: readConstraintWeight(weight),
    locked: isConstraintLocked(locked),
  })

const constraints: Category = {
  name: '约束',
  labels: { title: '标题', scope: '适用范围', weight: '权重', locked: '锁定', keywords: '关键词', content: '约束内容' },
  required: ['title', 'content'],
  placeholder: '选择要更新的约束',
  targets(store) {
    const recordOf = (one: KnowledgeDocument) => constraintTexts(textsOf({ ...one.metadata, ...one }))
    const held = store.projectConstraints.map((one) => ({ ...titled(one), record: recordOf(one) }))
    return toldApart(held, ({ content }) => [content])
  },
  resolve: (_, texts) => constraintTexts(texts),
  // Requests tell all of them: a rule that has changed would stand beside the old one.
  find: (targets, title) => targets.filter((target) => comparableName(target.title) === comparableName(title)),
  create: writeConstraint,
  update(store, id, texts) {
    const held = constraints.targets(store).find((target) => target.id === id)
    writeConstraint(store, { ...textsOf(held?.record), ...texts })
  },
}

const worldview: Category = {
  name: '世界观',
  labels: { title: '标题', type: '分类', content: '内容' },
  required: ['title', 'type', 'content'],
  listsNewFirst: true,
  placeholder: '选择要更新的世界观条目',
  targets: (store) => toldApart(store.worldviewEntries.map(titled), ({ type, content }) => [type, content]),
  find(targets, title, { type, matchTitle }) {
    const namesakes = findNamed(targets, title)
    if (matchTitle || !type) return namesakes
    // A port and the guild that is called after it are two entries.
    return namesakes.filter(({ record }) => {
      const held = textsOf(record)
      return held.type === type || saysNothing(held.content ?? '')
    })
  },
  create: (store, { title, type, content }) => store.createWorldviewEntry({ title, type, content }),
  update: (store, id, { title, type, content }) => store.saveWorldviewForm(id, { title, type, content }),
}

function characterFields({ name, role, description, tags }: FieldTexts) {
  return { name, role, description, tags: splitList(tags).map((label) => ({ label })) }
}

const characters: Category = {
  name: '人物',
  labels: { name: '名称', role: '定位', tags: '标签', description: '简介' },
  required: ['name', 'description'],
  listsNewFirst: true,
  placeholder: '选择要更新的人物卡',
  targets: (store) =>
    toldApart(
      store.characters.map((character) => ({ ...named(character), aliases: aliasesInTags(character.tags) })),
      ({ role, description }) => [role, description],
    ),
  find: findNamed,
  create: (store, texts) => store.createCharacter(characterFields(texts)),
  // As from a form, which keeps the name that the text goes on using.
  update(store, id, texts) {
    const held = store.characters.find((character) => character.id === id)
    if (!held) return
    const fields = characterFields(texts)
    const tags = fields.tags.length > 0 ? fields.tags : held.tags
    store.saveCharacterForm(id, { ...fields, name: fields.name ?? held.name, tags })
  },
  remove: (store, id) => store.deleteCharacter(id),
}

const organizationFields = ({ name, type, description, motto }: FieldTexts) => ({ name, type, description, motto })

const organizations: Category = {
  name: '组织',
  labels: { name: '名称', type: '类型', motto: '口号', description: '说明' },
  required: ['name', 'type', 'description'],
  listsNewFirst: true,
  placeholder: '选择要更新的组织',
  targets: (store) => toldApart(store.organizations.map(named), ({ type, description }) => [type, description]),
  find: findNamed,
  create: (store, texts) => store.createOrganization(organizationFields(texts)),
  update: (store, id, texts) => store.updateOrganization(id, organizationFields(texts), { fromForm: true }),
}

const kindOf = ({ currentProject }: AppStore) => currentProject?.projectKind ?? 'novel'

const volumeNamed = (store: AppStore, name = '') => findVolume(store.outlineVolumes, name, kindOf(store))

/** A plan brings its volumes along. One that has no name and no plot yet takes that of the plan. */
function volumeToWriteIn(store: AppStore, name = ''): string | undefined {
  const held = volumeNamed(store, name)
  const title = volumeNameOf(name, kindOf(store))
  if (held && title && isUnplanned(store, held)) store.updateOutlineVolume(held.id, { title })
  if (held || !name) return held?.id
  // Whoever takes over the third volume first has a place for the second. A work of far fewer is counted otherwise.
  const missing = (volumeNumberOf(name) ?? 0) - store.outlineVolumes.length - 1
  for (let left = missing < 20 ? missing : 0; left > 0; left--) store.createOutlineVolume()
  return store.createOutlineVolume({ title: title || name })
}

const isUnplanned = ({ outlineItems }: AppStore, { id, title }: OutlineVolume) =>
  isGivenVolumeTitle(title) && !outlineItems.some(({ volumeId }) => volumeId === id)

const volumeLabel = (store: AppStore, volume: OutlineVolume) =>
  formatVolumeLabel(volume, store.outlineVolumes.indexOf(volume), 'formal', kindOf(store))

/** Of several with one title, that of the volume that is being written is meant, so it comes first. */
function outlineTargets(store: AppStore) {
  const labels = new Map(store.outlineVolumes.map((volume) => [volume.id, volumeLabel(store, volume)]))
  const open = store.findAuthorVolume()?.id
  return highestFirst(store.outlineItems, ({ volumeId }) => Number(volumeId === open)).map((item) => {
    const volume = labels.get(item.volumeId)
    return { ...titled({ ...item, volume }), place: volume }
  })
}

/** Every volume may have its own 第1章 or 尾声, but an episode's number counts through the whole drama. */
function findPlanned<Item extends { title: string }>(
  items: readonly Item[],
  title: string,
  isInVolume: (item: Item) => boolean,
): Item | undefined {
  const isEpisode = extractEpisodeKey(title).startsWith('episode:')
  return findOutlineByTitle(isEpisode ? items : items.filter(isInVolume), title)
}

/** A new item comes under the title and in the volume of the chapter that tells it, so that this finds it. */
export function outlineFields(store: AppStore, { title, toldBy, volume, wordTarget, conflict, summary }: FieldTexts) {
  const teller = store.chapters.find((chapter) => chapter.title === toldBy)
  const volumeId = teller?.volumeId ?? volumeNamed(store, volume)?.id
  return { title: teller?.title ?? title, volumeId, wordTarget, conflict, summary }
}

/**
 * A numbered unit follows the one before it. Where every volume counts from 1, it goes to the plots that the same proposal moves,
 * else to what the author writes. `titles` are those that the plan is about to get.
 */
function newVolumeFinder(store: AppStore, titles: ReadonlyMap<string, string> = new Map()) {
  const { chapters, outlineItems: former, outlineVolumes: volumes } = store
  const isCounted = kindOf(store) === 'short-drama' || [chapters, former].every(volumesCountOn)
  const outlineItems = former.map((item) => ({ ...item, title: titles.get(item.id) ?? item.title }))
  const book = { chapters, outlineItems, outlineVolumes: withPresentRanges(volumes, former, outlineItems) }
  const moved = isCounted ? undefined : former.find(({ id }) => titles.has(id))
  const own = volumes.find(({ id }) => id === moved?.volumeId) ?? store.findAuthorVolume()
  return (title = ''): OutlineVolume | undefined => {
    const number = isCounted ? unitNumberOf(title) : undefined
    const found = number && volumeOfNumber(book, number)
    return volumes.find(({ id }) => found && id === found.id) ?? own
  }
}

/** A new one follows the number before its own, also where the plot that has its number keeps that. */
function putBehindFormer(store: AppStore, id: string, number: number, isOfProposal: (id: string) => boolean): void {
  const volumeId = store.outlineItems.find((item) => item.id === id)?.volumeId
  const own = store.outlineItems.filter((item) => item.volumeId === volumeId && item.id !== id)
  const [taken] = own.filter((item) => numberOf(item) === number)
  const former = own.filter((item) => numberOf(item) === number - 1)
  const before = former.find((item) => isOfProposal(item.id)) ?? former.at(-1)
  if (taken) store.moveOutlineItem(id, ((before && own[own.indexOf(before) + 1]) ?? taken).id)
}

function createOutlineItem(store: AppStore, texts: FieldTexts, isOfProposal: (id: string) => boolean): void {
  const volumeId = volumeToWriteIn(store, texts.volume)
  const fields = { ...outlineFields(store, texts), status: 'planned' as const }
  const { title = '' } = texts
  const ofProposal = store.outlineItems.filter(({ id }) => isOfProposal(id))
  const made = findPlanned(ofProposal, title, (item) => !volumeId || item.volumeId === volumeId)
  // Two items of one proposal may tell of the same episode.
  if (made) store.updateOutlineItem(made.id, { summary: `${made.summary}\n${fields.summary}` })
  else {
    const place = volumeId ?? newVolumeFinder(store)(title)?.id
    const id = store.createOutlineItem({ ...fields, volumeId: texts.toldBy ? fields.volumeId : place })
    const number = unitNumberOf(fields.title ?? '')
    if (number && texts.toldBy) store.updateOutlineItem(id, { title: withNumber(title, number), volumeId: place })
    else if (number) putBehindFormer(store, id, number, isOfProposal)
  }
}

const outline: Category = {
  name: '大纲',
  labels: {
    title: '标题',
    toldBy: '对应正文',
    volume: '所属',
    wordTarget: '目标字数',
    conflict: '冲突',
    summary: '摘要',
  },
  required: ['title', 'summary'],
  placeholder: '选择要更新的大纲节点',
  targets: outlineTargets,
  resolve(store, texts) {
    const isBare = isBareUnitName(texts.title ?? '')
    // A new one must not take the place of another volume's.
    const isOfAuthorsVolume = !texts.volume && !texts.matchTitle && isBare
    const volume = isOfAuthorsVolume ? store.findAuthorVolume() : volumeNamed(store, texts.volume)
    // For what the plan has, a model may name a volume that there never was.
    const isNew = () => !texts.matchTitle && !findPlanned(store.outlineItems, texts.title ?? '', () => !isBare)
    const isToBeMade = texts.volume && (!volume || isUnplanned(store, volume)) && isNew()
    const matchVolume = volumeNamed(store, texts.matchVolume)
    return withoutEmptyFields({
      ...texts,
      toldBy: store.chapters.find(({ id }) => id === texts.toldBy)?.title,
      volume: isToBeMade ? texts.volume : volume && volumeLabel(store, volume),
      matchVolume: matchVolume && volumeLabel(store, matchVolume),
    })
  },
  find(targets, title, { volume, matchVolume }) {
    const wanted = matchVolume ?? volume
    const found = findPlanned(targets, title, ({ place }) => !wanted || place === wanted)
    if (found) return [found]
    // A model may name a wrong volume. That does no harm where only one item can be meant.
    const titled = matchVolume ? targets.filter((target) => findOutlineByTitle([target], title)) : []
    return titled.length === 1 ? titled : []
  },
  placer(store, titles) {
    const volumeOf = newVolumeFinder(store, titles)
    return (texts) => {
      const volume = texts.volume ? undefined : volumeOf(texts.title)
      return volume ? { ...texts, volume: volumeLabel(store, volume) } : texts
    }
  },
  create: createOutlineItem,
  update(store, id, { toldBy: _, ...texts }) {
    const fields = { ...outlineFields(store, texts), volumeId: volumeToWriteIn(store, texts.volume) }
    store.updateOutlineItem(id, fields, { fromForm: true })
  },
  renumbered(store, id) {
    const items = store.outlineItems
    const item = items.find((one) => one.id === id)
    const passed = item && items[insertIntoStory(items, item).indexOf(item)]
    if (passed) store.moveOutlineItem(id, passed.id)
  },
}

export interface ProposalList {
  key: ItemList
  category: Category
  /** "upsert" creates, unless the project has the item already. */
  does: 'upsert' | 'update' | 'delete'
  /** A new item for what exists brings its title along: it was found by its number. */
  retitles?: boolean
  /** Which fields a card shows: beside its heading, as its paragraph, and as lines with these labels. */
  card: { tag?: string; text: string; details?: Record<string, string> }
}

const changes = (details: Record<string, string>) => ({ text: 'reason', details })

export const PROPOSAL_LISTS: readonly ProposalList[] = [
  {
    key: 'constraintCreates',
    category: constraints,
    does: 'upsert',
    card: { tag: 'scope', text: 'reason', details: { content: '约束内容', keywords: '关键词' } },
  },
  { key: 'worldviewCreates', category: worldview, does: 'upsert', card: { tag: 'type', text: 'content' } },
  {
    key: 'worldviewUpdates',
    category: worldview,
    does: 'update',
    card: changes({ title: '新标题', type: '新分类', content: '新内容' }),
  },
  {
    key: 'characterCreates',
    category: characters,
    does: 'upsert',
    card: { tag: 'role', text: 'description', details: { tags: '标签' } },
  },
  {
    key: 'characterUpdates',
    category: characters,
    does: 'update',
    card: changes({ name: '新名称', role: '新定位', description: '新简介', tags: '新标签' }),
  },
  { key: 'characterDeletes', category: characters, does: 'delete', card: { text: 'reason' } },
  {
    key: 'organizationCreates',
    category: organizations,
    does: 'upsert',
    card: { tag: 'type', text: 'description', details: { motto: '口号' } },
  },
  {
    key: 'organizationUpdates',
    category: organizations,
    does: 'update',
    card: changes({ name: '新名称', type: '新类型', description: '新说明', motto: '新口号' }),
  },
  {
    key: 'outlineCreates',
    category: outline,
    does: 'upsert',
    retitles: true,
    card: { tag: 'wordTarget', text: 'summary', details: { toldBy: '对应正文', volume: '所属', conflict: '冲突' } },
  },
  {
    key: 'outlineUpdates',
    category: outline,
    does: 'update',
    card: changes({ title: '新标题', wordTarget: '目标字数', conflict: '冲突', summary: '摘要' }),
  },
]

export function describeWritten(category: Category, names: string[]): string {
  if (category === constraints) return `已写回 ${names.length} 条项目约束`
  return `已写回${category.name}：${listed(names, '条', 3)}`
}

export function describeNothingWritten(category: Category): string {
  return `这组${category.name}提案暂时没有${category === constraints ? '可写回内容' : '可匹配的写回目标'}`
}

// The ten lists of a proposal. Cards, review texts, reading back and applying all follow from this table.
import type { AppStore } from '@renderer/store'
import { createNumberedItem, volumeOfNumber } from '@renderer/store/numbered-items'
import type { SettingProposalDraft } from '@shared/assistant/proposals'
import { CONSTRAINT_WEIGHTS } from '@shared/assistant/types'
import { extractShortDramaEpisodeNumber } from '@shared/chapters/episode-titles'
import { toSimplified } from '@shared/text/script'
import { choice, trimmedList } from '@shared/values'
import { findOutlineByTitle } from './episode-import'

/** Fields as the author reads them; a blank one is absent. */
export type FieldTexts = Partial<Record<string, string>>

/** A record of the project. */
export interface Target {
  id: string
  title: string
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
  find(targets: Target[], title: string): Target | undefined
  create(store: AppStore, texts: FieldTexts): void
  update?(store: AppStore, id: string, texts: FieldTexts): void
  remove?(store: AppStore, id: string): void
}

const splitList = (text = '') => trimmedList(text.split(/[、,，\n]/))
const titled = (record: { id: string; title: string }): Target => ({ id: record.id, title: record.title, record })
const named = (record: { id: string; name: string }): Target => ({ id: record.id, title: record.name, record })

/** 沈舟（船夫） */
const ADDED_NOTE = /\s*[（(][^（()）]*[）)]$/

const comparable = (name: string) => toSimplified(name.trim().toLowerCase())

/** Never by a part of the name: 林晚 must not overwrite 林晚的母亲. */
function findByName(targets: Target[], name: string): Target | undefined {
  const isNamed = (wanted: string) => (target: Target) => comparable(target.title) === comparable(wanted)
  const exact = targets.find(({ title }) => title.trim() === name)
  return exact ?? targets.find(isNamed(name)) ?? targets.find(isNamed(name.replace(ADDED_NOTE, '')))
}

const constraints: Category = {
  name: '约束',
  labels: { title: '标题', scope: '适用范围', weight: '权重', locked: '锁定', keywords: '关键词', content: '约束内容' },
  required: ['title', 'content'],
  targets: () => [],
  find: findByName,
  create: (store, { title = '', content = '', reason, keywords, scope, weight, locked = '' }) =>
    store.upsertProjectConstraint({
      title,
      content,
      summary: reason || content,
      keywords: splitList(keywords),
      scope,
      weight: choice(weight, CONSTRAINT_WEIGHTS, 'core'),
      locked: !['否', 'false'].includes(locked),
    }),
}

const worldview: Category = {
  name: '世界观',
  labels: { title: '标题', type: '分类', content: '内容' },
  required: ['title', 'type', 'content'],
  listsNewFirst: true,
  placeholder: '选择要更新的世界观条目',
  targets: (store) => store.worldviewEntries.map(titled),
  find: findByName,
  create: (store, { title, type, content }) => store.createWorldviewEntry({ title, type, content }),
  update: (store, id, { title, type, content }) => store.updateWorldviewEntry(id, { title, type, content }),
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
  targets: (store) => store.characters.map(named),
  find: findByName,
  create: (store, texts) => store.createCharacter(characterFields(texts)),
  update: (store, id, texts) => store.updateCharacter(id, characterFields(texts)),
  remove: (store, id) => store.deleteCharacter(id),
}

const organizationFields = ({ name, type, description, motto }: FieldTexts) => ({ name, type, description, motto })

const organizations: Category = {
  name: '组织',
  labels: { name: '名称', type: '类型', motto: '口号', description: '说明' },
  required: ['name', 'type', 'description'],
  listsNewFirst: true,
  placeholder: '选择要更新的组织',
  targets: (store) => store.organizations.map(named),
  find: findByName,
  create: (store, texts) => store.createOrganization(organizationFields(texts)),
  update: (store, id, texts) => store.updateOrganization(id, organizationFields(texts)),
}

const outlineFields = ({ title, wordTarget, conflict, summary }: FieldTexts) => ({
  title,
  wordTarget,
  conflict,
  summary,
})

function createOutlineItem(store: AppStore, texts: FieldTexts): void {
  const fields = { ...outlineFields(texts), status: 'planned' as const }
  const made = findOutlineByTitle(store.outlineItems, texts.title ?? '')
  const isDrama = store.currentProject?.projectKind === 'short-drama'
  const number = isDrama ? extractShortDramaEpisodeNumber(texts.title) : undefined
  // Two items of one proposal may tell of the same episode.
  if (made) store.updateOutlineItem(made.id, { summary: `${made.summary}\n${fields.summary}` })
  else if (number) createNumberedItem(store, { ...fields, volumeId: volumeOfNumber(store, number) }, number)
  else store.createOutlineItem(fields)
}

const outline: Category = {
  name: '大纲',
  labels: { title: '标题', wordTarget: '目标字数', conflict: '冲突', summary: '摘要' },
  required: ['title', 'summary'],
  placeholder: '选择要更新的大纲节点',
  targets: (store) => store.outlineItems.map(titled),
  find: findOutlineByTitle,
  create: createOutlineItem,
  update: (store, id, texts) => store.updateOutlineItem(id, outlineFields(texts)),
}

export interface ProposalList {
  key: Exclude<keyof SettingProposalDraft, 'notes'>
  category: Category
  /** "upsert" creates, unless the project has the item already. */
  does: 'create' | 'upsert' | 'update' | 'delete'
  /** Which fields a card shows: beside its heading, as its paragraph, and as lines with these labels. */
  card: { tag?: string; text: string; details?: Record<string, string> }
}

const changes = (details: Record<string, string>) => ({ text: 'reason', details })

export const PROPOSAL_LISTS: readonly ProposalList[] = [
  {
    key: 'constraintCreates',
    category: constraints,
    does: 'create',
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
    card: { tag: 'wordTarget', text: 'summary', details: { conflict: '冲突' } },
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
  return `已写回${category.name}：${names.slice(0, 3).join('、')}${names.length > 3 ? ` 等 ${names.length} 条` : ''}`
}

export function describeNothingWritten(category: Category): string {
  return `这组${category.name}提案暂时没有${category === constraints ? '可写回内容' : '可匹配的写回目标'}`
}

// A model's cards are mended rather than refused: what leaves here is exactly one card for each entry of the batch.
import { hasCompleteCharacterDossier } from '@shared/characters/dossier'
import { normalizeAssetCard } from '@shared/decomposition/cards'
import { type ChaptersById, completeRegistryEvidence, quoteFrom } from '@shared/decomposition/evidence'
import { ownersByName, sharesName } from '@shared/decomposition/registry-edits'
import type { AssetCard, AssetRegistryEntry, AssetTopic, DecompositionUnit } from '@shared/decomposition/types'
import { stableId } from '@shared/long-text-decomposition/stable-id'
import { wholePlaceName } from '@shared/scenes/place-names'
import { spellingOf } from '@shared/text/flexible-range'
import { asText, isRecord, recordList, uniqueTrimmedList } from '@shared/values'

type Warn = (code: string, message: string) => void

export function normalizeSubmittedCards(topic: AssetTopic, given: unknown[], chapters: ChaptersById, warn: Warn) {
  if (!given.every(isRecord)) warn('cards.normalized', '部分卡片格式无法读取，已按阅读名册保留可编辑候选。')
  return recordList(given).map((raw): AssetCard => {
    if ((raw.topic ?? topic) !== topic) throw new Error('资产卡的专题与当前批次不一致。')
    if (topic === 'characters' && !hasCompleteCharacterDossier(raw.description)) {
      warn('format.normalized', `“${asText(raw.name)}”的档案格式已整理，未交代内容可稍后补充。`)
    }
    const card = normalizeAssetCard(topic, raw)
    const evidence = card.evidence.flatMap(({ chapterId, quote: given }) => {
      const chapter = chapters.get(chapterId)
      if (!chapter || !given.trim()) return []
      const quote = spellingOf(chapter.text)(given)
      return chapter.text.includes(quote) ? [quoteFrom(chapter, quote)] : []
    })
    if (evidence.length === 0 || evidence.length < card.evidence.length) {
      warn('evidence.normalized', `“${card.name}”有缺失或无法核对的引文，已移除并优先补用阅读来源，请按需人工核对。`)
    }
    return { ...card, evidence }
  })
}

function cardFromEntry(topic: AssetTopic, { name, aliases, mentions, form, assetKind }: AssetRegistryEntry): AssetCard {
  const description = uniqueTrimmedList(mentions.map((mention) => mention.description)).join('\n')
  return normalizeAssetCard(topic, { name, aliases, description, form, assetKind })
}

function withRegistryClassification(card: AssetCard, entry: AssetRegistryEntry, warn: Warn): AssetCard {
  if (card.topic !== 'characters') return card
  const form = entry.form === 'unknown' ? undefined : entry.form
  const tell = (what: string) =>
    warn('classification.normalized', `“${card.name}”的${what}已沿用阅读名册，请人工核对。`)
  if (form && card.form !== 'unknown' && card.form !== form) tell('形态')
  if (entry.assetKind && card.assetKind !== entry.assetKind) tell('单人/群体类型')
  const importance = entry.tier ?? card.importance
  return normalizeAssetCard(card.topic, { ...card, form: form ?? card.form, importance }, entry)
}

/** Two houses may have a 客厅 each. */
const nameInHouse = (card: AssetCard) => (name: string) =>
  card.topic === 'scenes' && card.family ? wholePlaceName(name, card.family) : name

interface Batch {
  topic: AssetTopic
  unit: DecompositionUnit
  /** The registry's whole list of the topic. */
  entries: readonly AssetRegistryEntry[]
  chapters: ChaptersById
}

export function canonicalizeCards(given: readonly AssetCard[], batch: Batch, warn: Warn): AssetCard[] {
  const { topic, unit, chapters } = batch
  const wanted = batch.entries.filter(({ ignored }) => !ignored)
  const entries = wanted.filter(({ id }) => !unit.entryIds?.length || unit.entryIds.includes(id))

  function entryOf(card: AssetCard): AssetRegistryEntry | undefined {
    const { registryEntryId } = card
    const matches = entries.filter((entry) =>
      registryEntryId ? entry.id === registryEntryId : sharesName(entry, card),
    )
    return matches.length === 1 ? matches[0] : undefined
  }
  if (!given.every(entryOf)) warn('cards.out_of_scope', '已忽略无法对应本批名册的卡片，按本批名册保留候选。')

  const matched = entries.map((entry) => {
    const [first, ...others] = given.filter((card) => entryOf(card) === entry)
    if (others.length > 0) warn('cards.duplicate', `“${entry.name}”有重复提交，已保留首张卡供人工整理。`)
    if (!first) warn('cards.candidate', `“${entry.name}”未得到完整整合，已保留阅读资料作为可编辑候选。`)
    const card = first ?? cardFromEntry(topic, entry)
    const evidence = completeRegistryEvidence(entry, chapters, card.evidence)
    if (evidence.length === 0) warn('evidence.missing', `“${entry.name}”暂无可核对引文，请人工完善。`)
    const identity = { id: stableId('card', topic, entry.id), registryEntryId: entry.id }
    const mentioned = new Set(entry.mentions.map(({ chapterId }) => chapterId))
    const chapterTitles = [...chapters.values()].flatMap(({ id, title }) => (mentioned.has(id) ? title : []))
    return { entry, card: { ...withRegistryClassification(card, entry, warn), ...identity, chapterTitles, evidence } }
  })

  const housed = matched.map(({ entry, card }) => {
    const [name = '', ...aliases] = [card.name, ...card.aliases].map(nameInHouse(card))
    return { id: entry.id, name, aliases }
  })
  const owners = ownersByName([...wanted, ...housed])
  return matched.map(({ entry, card }) => {
    const isUnique = (name: string) => owners.get(nameInHouse(card)(name))?.size === 1
    const name = isUnique(card.name) ? card.name : `${card.name}（候选${batch.entries.indexOf(entry) + 1}）`
    if (name !== card.name) warn('identity.disambiguated', `同名对象已保留为“${name}”，请人工确认身份。`)
    return { ...card, name, aliases: card.aliases.filter((alias) => alias !== name && isUnique(alias)) }
  })
}

/** Batches were written apart, so two cards may still share a name. `cards` are those of all topics. */
export function withDeliveryNames(cards: readonly AssetCard[], warn: Warn): AssetCard[] {
  const keyed = (card: AssetCard) => (name: string) => `${card.topic}:${nameInHouse(card)(name)}`
  const owners = ownersByName(
    cards.map((card) => ({ id: card.id, name: keyed(card)(card.name), aliases: card.aliases.map(keyed(card)) })),
  )
  const taken = new Set(owners.keys())
  return cards.map((card, index) => {
    const key = keyed(card)
    const isUnique = (text: string) => owners.get(key(text))?.size === 1
    let { name } = card
    if (!isUnique(name)) for (let k = index + 1; taken.has(key(name)); k++) name = `${card.name}（候选${k}）`
    taken.add(key(name))
    const aliases = card.aliases.filter(isUnique)
    if (name !== card.name || aliases.length < card.aliases.length) {
      warn('identity.disambiguated', `“${name}”存在同名或歧义别名，已分别保留候选，请按需人工整理。`)
    }
    return { ...card, name, aliases }
  })
}

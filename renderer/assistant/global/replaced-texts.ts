// What writing back has replaced stays with the session, and can be put back.
import type { AppStore } from '@renderer/store'
import { isNumberedAnew } from '@shared/assistant/episode-key'
import type { ReplacedText } from '@shared/assistant/types'
import { isSameValue } from '@shared/values'
import { type Category, type FieldTexts, PROPOSAL_LISTS, saysNothing, type Target, textsOf } from './proposal-lists'

interface WrittenRecords {
  category: Category
  ids: readonly string[]
}

function replacedIn(
  { name: category, labels }: Category,
  { id: recordId, title }: Target,
  held: FieldTexts,
  now: FieldTexts,
) {
  return Object.keys(labels).flatMap((field): ReplacedText[] => {
    const { [field]: text = '' } = held
    const isGone = text && !saysNothing(text) && !now[field]?.includes(text)
    return isGone ? [{ category, recordId, title, field, text }] : []
  })
}

/** Runs `write`, and keeps what it has replaced in these records. */
export function keepReplaced(store: AppStore, records: readonly WrittenRecords[], write: () => void): void {
  const before = records.flatMap(({ category, ids }) =>
    category
      .targets(store)
      .filter(({ id }) => ids.includes(id))
      .map((target) => ({ category, target, held: textsOf(target.record) })),
  )
  write()
  const after = new Map(records.map(({ category }) => [category, category.targets(store)]))
  const replaced = before.flatMap(({ category, target, held }) => {
    const now = after.get(category)?.find(({ id }) => id === target.id)
    return now ? replacedIn(category, target, held, textsOf(now.record)) : []
  })
  if (replaced.length === 0) return
  const kept = store.activeGlobalAssistantSession?.replacedTexts ?? []
  const others = kept.filter((text) => !replaced.some((one) => isSameValue(one, text)))
  store.updateAssistantSessionProposal({ replacedTexts: [...replaced, ...others] })
}

interface KeptText extends ReplacedText {
  label: string
  /** Absent when the record is gone. */
  putBack?: () => void
}

/** Those that stand nowhere now. */
export function keptTexts(store: AppStore): KeptText[] {
  const kept = store.activeGlobalAssistantSession?.replacedTexts ?? []
  const names = new Set(kept.map(({ category }) => category))
  const categories = new Set(PROPOSAL_LISTS.map(({ category }) => category).filter(({ name }) => names.has(name)))
  const standing = new Map(
    [...categories].map((category) => [category.name, { category, all: category.targets(store) }]),
  )
  return kept.flatMap((replaced) => {
    const { recordId, field, text } = replaced
    const { category, all = [] } = standing.get(replaced.category) ?? {}
    const target = all.find(({ id }) => id === recordId)
    if (!category || textsOf(target?.record)[field] === text) return []
    const putBack = () =>
      keepReplaced(store, [{ category, ids: [recordId] }], () => {
        category.update?.(store, recordId, { [field]: text })
        if (field === 'title' && isNumberedAnew({ matchTitle: target?.title, title: text }))
          category.renumbered?.(store, recordId)
      })
    return [{ ...replaced, label: category.labels[field] ?? '', ...(target && { putBack }) }]
  })
}

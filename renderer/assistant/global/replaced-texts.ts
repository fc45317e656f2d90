// What writing back has replaced stays with the session, and can be put back.
import type { AppStore } from '@renderer/store'
import type { ReplacedText } from '@shared/assistant/types'
import { isSameValue } from '@shared/values'
import { type Category, PROPOSAL_LISTS, saysNothing, textsOf } from './proposal-lists'

const MAX_KEPT = 300

const categoryNamed = (name: string) => PROPOSAL_LISTS.find(({ category }) => category.name === name)?.category

function textsIn(store: AppStore, categories: readonly Category[]) {
  return categories.flatMap((category) =>
    category.targets(store).map(({ id, title, record }) => ({ category, id, title, texts: textsOf(record) })),
  )
}

/** Runs `write`, and keeps the texts of these categories that it has replaced. */
export function keepReplaced(store: AppStore, categories: readonly Category[], write: () => void): void {
  const before = textsIn(store, categories)
  write()
  const after = new Map(textsIn(store, categories).map(({ category, id, texts }) => [`${category.name} ${id}`, texts]))
  const replaced = before.flatMap(({ category, id, title, texts }): ReplacedText[] => {
    const now = after.get(`${category.name} ${id}`)
    if (!now) return []
    const gone = Object.keys(category.labels).filter((field) => {
      const { [field]: text = '' } = texts
      return text && !saysNothing(text) && !now[field]?.includes(text)
    })
    return gone.map((field) => ({ category: category.name, recordId: id, title, field, text: texts[field] ?? '' }))
  })
  if (replaced.length === 0) return
  const held = store.activeGlobalAssistantSession?.replacedTexts ?? []
  const others = held.filter((text) => !replaced.some((one) => isSameValue(one, text)))
  store.updateAssistantSessionProposal({ replacedTexts: [...replaced, ...others].slice(0, MAX_KEPT) })
}

export interface KeptText extends ReplacedText {
  label: string
  /** Absent when the record is gone. */
  putBack?: () => void
}

/** Those that stand nowhere now. */
export function keptTexts(store: AppStore): KeptText[] {
  const kept = store.activeGlobalAssistantSession?.replacedTexts ?? []
  const standing = new Map(
    [...new Set(kept.map(({ category }) => category))].map((name) => {
      const category = categoryNamed(name)
      return [name, new Map(category?.targets(store).map(({ id, record }) => [id, textsOf(record)]))]
    }),
  )
  return kept.flatMap((replaced) => {
    const { category: name, recordId, field, text } = replaced
    const category = categoryNamed(name)
    const now = standing.get(name)?.get(recordId)
    if (!category || now?.[field] === text) return []
    const putBack = () => keepReplaced(store, [category], () => category.update?.(store, recordId, { [field]: text }))
    return [{ ...replaced, label: category.labels[field] ?? '', ...(now && { putBack }) }]
  })
}

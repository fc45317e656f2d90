import { type InjectionKey, inject, onScopeDispose, type Ref, shallowReactive } from 'vue'

export const EMPTIED_CHAPTER_NOTE = '空白正文不会保存，写入新内容前仍保留原文'

type NameUnsaved = () => string | false | undefined

const sources = shallowReactive(new Map<NameUnsaved, Readonly<Ref<boolean>> | undefined>())

/**
 * For what only a button of its own saves. `name` answers what the author calls it, while closing would lose something.
 * What also goes with its page gives `isPageShown`.
 */
export function useUnsaved(name: NameUnsaved, isPageShown?: Readonly<Ref<boolean>>): void {
  sources.set(name, isPageShown)
  onScopeDispose(() => sources.delete(name))
}

export const FORM_EDITED: InjectionKey<() => void> = Symbol('form edited')

/** For what changes the form of the dialog around it without being typed there. */
export const useFormEdited = () => inject(FORM_EDITED, () => {})

/** What would be lost now with the window, or only with the page on show, in a sentence. */
export function describeUnsaved(goes: 'window' | 'page' = 'window'): string | undefined {
  const names = [...sources].flatMap(
    ([name, isPageShown]) => ((goes === 'window' || isPageShown?.value) && name()) || [],
  )
  return names.length > 0 ? `${names.map((name) => `“${name}”`).join('、')}中的内容还没有保存。` : undefined
}

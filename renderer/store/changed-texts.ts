import { shallowReactive } from 'vue'

/** The chapters whose text is being changed at their author's word. It is read-only meanwhile, so an undo leads back. */
export const changedTexts = shallowReactive(new Set<string>())

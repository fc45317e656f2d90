/*
 * Lets the AI propose name, role, description and tags for the character in the open editor. The
 * editor's form is handed over as a ref, and each request builds its context from that form
 * together with material from the store.
 */
import { cardMaterial } from '@renderer/ai/context/card'
import type { AssetKit } from '@renderer/assets/kit'
import { useAiEnhance } from '@renderer/workbench/ai-enhance'
import { toRef } from 'vue'
import { ENHANCE_TASK_KEY } from '../task-keys'
import type { CharacterEditor } from './character-editor'

export function useCharacterEnhance({ store, panel }: AssetKit, editor: CharacterEditor) {
  async function context() {
    // Read when the request is made, so text that is typed but not saved counts.
    const { name, role, description, tags, sourceEvidence, firstSeenTitle } = editor.form
    return {
      ...(await cardMaterial(store, [name], [`${description}\n${sourceEvidence}`])),
      currentForm: { name, role, description, tags },
      characterSourceEvidence: sourceEvidence,
      characterFirstSeenTitle: firstSeenTitle,
    }
  }

  return useAiEnhance<'name' | 'role' | 'description' | 'tags', 'character-enhance'>({
    taskKey: ENHANCE_TASK_KEY,
    isOpen: toRef(editor, 'visible'),
    form: toRef(editor, 'form'),
    // The keys are the form fields that may be proposed, the same four as in the type argument and
    // in `currentForm`.
    fields: () => [
      { key: 'name', label: '角色名称', type: 'text' },
      { key: 'role', label: '角色定位', type: 'text' },
      { key: 'description', label: '角色简介', type: 'textarea' },
      { key: 'tags', label: '角色标签', type: 'tags' },
    ],
    task: () => ({ kind: 'character', label: 'AI 补充角色', description: '正在根据上下文补充角色信息', panel }),
    request: async () => ({ task: 'character-enhance', context: await context() }),
  })
}

// The base appearance description, which a character's pictures are drawn from.
import { type AppearanceSource, appearanceContext } from '@renderer/ai/context/appearance'
import type { AssetKit } from '@renderer/assets/kit'
import type { AiTaskCancellation } from '@renderer/assets/tasks/cancellation'
import { useDescriptionTask } from '@renderer/assets/tasks/description-task'
import { changeRecord } from '@renderer/store/change-record'
import {
  completedAppearance,
  INCOMPLETE_APPEARANCE,
  reviewCharacterBaseAppearanceCompleteness,
} from '@shared/characters/appearance-review'
import type { ImageOwner } from '@shared/images/types'
import { computed, proxyRefs } from 'vue'
import { type CharacterEditor, characterOf } from '../editor/character-editor'
import { buildCharacterFormPayload, lacksBasics } from '../editor/character-form'

export type AppearanceText = ReturnType<typeof useAppearanceText>

/**
 * Puts all problems into one error. `preface` lets a batch say which character is meant.
 */
export function requireCompleteAppearance(appearanceDescription: string, preface = ''): void {
  const problems = reviewCharacterBaseAppearanceCompleteness({ appearanceDescription })
  if (problems.length > 0) throw new Error(preface + problems.join('；'))
}

/**
 * The source is passed in and not read from the store, so a text can be written from a form that
 * differs from the record.
 */
function orderOf({ store }: AssetKit, owner: ImageOwner, source: AppearanceSource, requirement?: string) {
  const { projectId, entityId: characterId } = owner
  const context = { ...appearanceContext(store, projectId, source, requirement), characterId }
  return { owner, name: source.name, context }
}

export function useAppearanceText(kit: AssetKit, editor: CharacterEditor) {
  const { store, message } = kit
  // writeForEditor serves the button in the editor, writeAsStep a larger task that needs the text
  // on its way. The remaining state is passed on to the caller.
  const { writeForEditor, writeAsStep, ...state } = useDescriptionTask(kit, editor, {
    task: 'character-appearance',
    taskKind: 'character',
    label: 'AI 生成外型',
    noun: '外型描述',
    subject: '外型描述',
    success: '外型描述已生成并保存',
    empty: 'AI 未返回有效外型描述',
    cut: `${INCOMPLETE_APPEARANCE}AI 的回答没有写完，请重试`,
    textOf: (result) => result.appearanceDescription,
    typed: computed({
      // Reads and writes the open form directly, so the task works on the same text that the
      // author sees.
      get: () => editor.form.appearanceDescription,
      set: (text) => (editor.form.appearanceDescription = text),
    }),
    // Looks in the owner's project, which need not be the selected one.
    stored: (owner) => characterOf(kit, owner)?.appearanceDescription,
    // Only this one field is changed. `base` and `own` come from the task, and a late answer
    // yields as it does for compliance verdicts.
    keep: ({ projectId, entityId: id }, { base, own }) =>
      changeRecord(
        store,
        { projectId, list: 'characters', id },
        { base: { appearanceDescription: base }, own: { appearanceDescription: own } },
        { late: 'yields' },
      ),
  })

  /** Saves the form first. */
  async function handleGenerateAppearance(): Promise<void> {
    const { form } = editor
    // Checked before saving, so a click during a run does not save the form either.
    if (state.isRunning.value) return
    if (lacksBasics(form)) return void message.warning('请先填写角色名称和角色简介，再生成外型描述')
    // Taken before the save is awaited, so the request describes the form as it was at the click.
    const source = buildCharacterFormPayload(form)
    const owner = await editor.save()
    // Without an owner the save did not go through, and nothing is requested.
    if (owner) await writeForEditor(orderOf(kit, owner, source, form.appearanceGenerationRequirement))
  }

  /** What is written already stays, and the answer stands behind it. Throws, also when no picture could be drawn from it. */
  async function generateAppearanceForCharacter(
    owner: ImageOwner,
    source: AppearanceSource,
    parent?: AiTaskCancellation,
    requirement?: string,
  ) {
    const { appearanceDescription } = source
    return writeAsStep(orderOf(kit, owner, source, requirement), appearanceDescription, parent, (answer) => {
      // The check below looks at the old text and the answer together, because a short answer may
      // be enough to complete what was there.
      const text = completedAppearance(appearanceDescription, answer)
      // Throws before the text is returned, so an incomplete one is not handed back as the result.
      requireCompleteAppearance(text)
      return text
    })
  }

  return proxyRefs({ ...state, handleGenerateAppearance, generateAppearanceForCharacter })
}

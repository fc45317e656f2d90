import type { Confirm, Question } from '@renderer/design/confirm'
import { applyChange } from '@shared/changes/apply-change'
import type { ContestedField } from '@shared/changes/types'
import { valueAt } from '@shared/changes/value-at'
import { isSameValue } from '@shared/values'
import { watch } from 'vue'

/** The record may have come from this very form, without the blanks at its ends. */
const isSameText = (own: unknown, now: unknown) =>
  typeof own === 'string' && typeof now === 'string' && own.trim() === now.trim()

/**
 * A teammate, a batch or the assistant may write a record while its form is open; saving would put the old texts back.
 * The form follows the record wherever the author has not changed it. `record` answers none while the form is closed.
 * A form that goes on from what was typed earlier gives what it had `begunWith`.
 */
export function followRecord<Entity extends { id: string }, Form extends object>(
  form: { value: Form },
  record: () => Entity | undefined,
  formOf: (record: Entity) => NoInfer<Form>,
  begunWith?: NoInfer<Form>,
) {
  /** Where the author and somebody else have both written. */
  const contested = new Map<string, ContestedField>()

  function takeIn(record: Form, base: Form): void {
    const shown = form.value
    const merged = applyChange<Form, keyof Form>(record, { base, own: shown }, { late: 'stands' })
    for (const field of merged.contested) {
      if (!isSameText(field.own, field.now)) contested.set(field.path.join('\n'), field)
    }
    // The author has decided: the form was saved.
    for (const [key, { path }] of contested)
      if (isSameText(valueAt(shown, path), valueAt(record, path))) contested.delete(key)
    const { value } = merged
    for (const field in value) if (!isSameValue(value[field], shown[field])) shown[field] = value[field]
  }

  function follow(now: Entity | undefined, before: Entity | undefined): void {
    if (now?.id !== before?.id) contested.clear()
    if (now && before?.id === now.id) takeIn(formOf(now), formOf(before))
  }
  const shownFirst = begunWith && record()
  if (shownFirst) takeIn(formOf(shownFirst), begunWith)
  watch(record, follow, { flush: 'sync' })

  function question(): Question | undefined {
    const texts = [...contested.values()].flatMap(({ path, now }) => {
      const own = valueAt(form.value, path)
      return typeof own === 'string' && typeof now === 'string' && !isSameText(own, now) ? [{ own, now }] : []
    })
    if (texts.length === 0) return undefined
    return {
      title: '这里在别处也改过',
      content: texts.map(({ own, now }) => `现在的内容：\n${now}\n\n你填写的内容：\n${own}`).join('\n\n'),
      positiveText: '用我填写的保存',
      negativeText: '返回修改',
    }
  }

  return {
    /**
     * Asks before the form is saved over what somebody else has written meanwhile, and again when there is another text by
     * the time of the answer.
     */
    async mayReplace(confirm: Confirm): Promise<boolean> {
      let answered = ''
      for (let asked = question(); asked && asked.content !== answered; asked = question()) {
        if (!(await confirm(asked))) return false
        answered = asked.content
      }
      return true
    },
  }
}

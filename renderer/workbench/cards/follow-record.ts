import { applyChange } from '@shared/changes/apply-change'
import { isSameValue } from '@shared/values'
import { watch } from 'vue'

/**
 * A teammate, a batch or the assistant may write a record while its form is open; saving would put the old texts back.
 * The form follows the record wherever the author has not changed it. `record` answers none while the form is closed.
 */
export function followRecord<Entity extends { id: string }, Form extends object>(
  form: { value: Form },
  record: () => Entity | undefined,
  formOf: (record: Entity) => NoInfer<Form>,
): void {
  function follow(now: Entity | undefined, before: Entity | undefined): void {
    if (!now || before?.id !== now.id) return
    const shown = form.value
    const { value } = applyChange<Form, keyof Form>(
      formOf(now),
      { base: formOf(before), own: shown },
      { late: 'stands' },
    )
    for (const field in value) if (!isSameValue(value[field], shown[field])) shown[field] = value[field]
  }
  watch(record, follow, { flush: 'sync' })
}

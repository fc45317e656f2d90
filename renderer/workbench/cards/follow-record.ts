import { isSameValue } from '@shared/values'
import { watch } from 'vue'

/**
 * A teammate, a batch or the assistant may write a record while its form is open; saving would put the old texts back.
 * Where the record has changed and the author has not, the form follows it. `record` answers none while the form is
 * closed.
 */
export function followRecord<Entity extends { id: string }, Form extends object>(
  form: { value: Form },
  record: () => Entity | undefined,
  formOf: (record: Entity) => NoInfer<Form>,
): void {
  function follow(now: Entity | undefined, before: Entity | undefined): void {
    if (!now || before?.id !== now.id) return
    const [shown, stored, written] = [form.value, formOf(before), formOf(now)]
    for (const field in written) {
      const isNews = !isSameValue(stored[field], written[field])
      if (isNews && isSameValue(stored[field], shown[field])) shown[field] = written[field]
    }
  }
  watch(record, follow, { flush: 'sync' })
}

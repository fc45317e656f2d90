// What the author has typed into a panel and not carried out yet. It is there again after a look elsewhere and a restart.
import { useUnsaved } from '@renderer/design/unsaved'
import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { asRecord, asText } from '@shared/values'
import { computed, ref, watch } from 'vue'

/** Storage is small, and the works of the oldest ones may be gone. */
const MAX_FORMS = 40

const keptForms = createKeptList('plotvane:typed-forms', ({ id, base, own }) => ({
  id: asText(id),
  base: asRecord(base),
  own: asRecord(own),
}))

const wordsOf = (value: unknown) => String(value ?? '').trim()

/**
 * `stored` answers what the form of this work shows while the author has typed nothing. The `projectId` is empty for a form
 * that belongs to no work.
 */
export function useKeptForm<Form extends Record<keyof Form, string | number | boolean>>(
  name: string,
  stored: () => Form,
  projectId = useAppStore().selectedProjectId,
) {
  const id = `${projectId}/${name}`
  const left = keptForms.list().find((kept) => kept.id === id)
  /** What was stored when the author began to type. */
  const begunWith: Form = { ...stored(), ...left?.base }
  const form = ref({ ...stored(), ...left?.own })
  const fields = Object.keys(stored()) as (keyof Form)[]
  const typed = computed(() => fields.filter((field) => wordsOf(form.value[field]) !== wordsOf(stored()[field])))
  const isTyped = computed(() => typed.value.length > 0)
  let isKept = left !== undefined
  let isFull = false

  function keep(): void {
    const now = stored()
    for (const field of fields) if (!typed.value.includes(field)) begunWith[field] = now[field]
    if (isTyped.value) {
      isFull = !keptForms.keep({ id, base: begunWith, own: form.value })
      for (const oldest of keptForms.list().slice(MAX_FORMS)) keptForms.forget(oldest.id)
    } else if (isKept) keptForms.forget(id)
    isKept = isTyped.value
  }
  watch([form, stored], keep, { deep: true })
  useUnsaved(() => isTyped.value && isFull && name)

  return { form, isTyped, begunWith }
}

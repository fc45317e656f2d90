import { useConfirm } from '@renderer/design/confirm'
import { refuse } from '@renderer/design/refusal'
import { useAppStore } from '@renderer/store'
import { useMessage } from 'naive-ui'
import { computed, ref, watch } from 'vue'
import { followRecord } from './follow-record'

interface Saving<Entity, Form> {
  records(): readonly Entity[]
  formOf(record?: NoInfer<Entity>): Form
  /** Why the form cannot be saved, if it cannot. */
  refusal(form: Form): string | false
  create(form: Form): unknown
  update(id: string, form: Form): unknown
  /** Like the next, read when it is shown. */
  created: string
  updated: string
}

/** The dialog in which a record is made or changed. Nothing is stored before `submit`. */
export function useRecordEditor<Entity extends { id: string }, Form extends object>(
  form: { value: Form },
  saving: Saving<Entity, NoInfer<Form>>,
) {
  const { formOf, records, refusal, create, update } = saving
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const show = ref(false)
  const editedId = ref('')
  const record = computed(() => (show.value ? records().find(({ id }) => id === editedId.value) : undefined))

  watch(
    () => store.selectedProjectId,
    () => (show.value = false),
    { flush: 'sync' },
  )
  const followed = followRecord(form, () => record.value, formOf)

  function open(edited?: Entity): void {
    editedId.value = edited?.id ?? ''
    form.value = formOf(edited)
    show.value = true
  }

  async function submit(): Promise<void> {
    // A dialog that is fading out still takes a second click.
    if (!show.value) return
    const reason = refusal(form.value)
    if (reason) return refuse(message, reason)
    if (!((await followed.mayReplace(confirm)) && show.value)) return
    // A record that went while its form was open is made again: what was typed must not be lost.
    const isNew = !record.value
    const before = new Set(records().map(({ id }) => id))
    if (isNew) create(form.value)
    else update(editedId.value, form.value)
    message.success(isNew ? saving.created : saving.updated)
    show.value = false
    const made = records().find(({ id }) => !before.has(id))
    if (made && store.activePanel !== 'chapters') store.setAssistantFocusTarget(store.activePanel, made.id)
  }

  return { show, editedId, open, submit }
}

interface Deletion {
  title: string
  content: string
  positiveText?: string
  remove(): unknown
  done: string
}

export function useDeletion(): (deletion: Deletion) => Promise<void> {
  const confirm = useConfirm()
  const message = useMessage()
  return async ({ remove, done, ...question }) => {
    if (!(await confirm({ positiveText: '确认删除', ...question, danger: true }))) return
    remove()
    message.success(done)
  }
}

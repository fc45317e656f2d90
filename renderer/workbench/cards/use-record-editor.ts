import { useConfirm } from '@renderer/design/confirm'
import { useMessage } from 'naive-ui'
import { ref } from 'vue'

interface Saving<Form> {
  /** Why the form cannot be saved, if it cannot. */
  refusal(form: Form): string | false
  create(form: Form): unknown
  update(id: string, form: Form): unknown
  created: string
  updated: string
}

/** The dialog in which a record is made or changed. Nothing is stored before `submit`. */
export function useRecordEditor<Form>(
  form: { value: Form },
  { refusal, create, update, created, updated }: NoInfer<Saving<Form>>,
) {
  const message = useMessage()
  const show = ref(false)
  const editedId = ref('')

  function open(values: Form, id = ''): void {
    editedId.value = id
    form.value = values
    show.value = true
  }

  function submit(): void {
    // A dialog that is fading out still takes a second click.
    if (!show.value) return
    const reason = refusal(form.value)
    if (reason) return void message.warning(reason)
    if (editedId.value) update(editedId.value, form.value)
    else create(form.value)
    message.success(editedId.value ? updated : created)
    show.value = false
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

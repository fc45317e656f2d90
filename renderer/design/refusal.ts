import type { MessageApi } from 'naive-ui'

type Field = HTMLInputElement | HTMLTextAreaElement

/** The first empty field that the reason names: “请填写场景名称和说明” means 场景名称, then 场景说明. */
export function findMissingField(within: ParentNode, reason: string): Field | undefined {
  const names = reason.split(/[，。、和]/).filter(Boolean)
  const fields = within.querySelectorAll<Field>(':is(input, textarea):is([aria-label], [aria-labelledby])')
  return [...fields].find((field) => {
    const caption = document.getElementById(field.getAttribute('aria-labelledby') ?? '')
    const label = field.getAttribute('aria-label') ?? caption?.textContent
    return label && !field.value.trim() && names.some((name) => name.includes(label) || label.endsWith(name))
  })
}

/** Says why a form is not taken, and leads to the field that is missing. */
export function refuse(message: Pick<MessageApi, 'warning'>, reason: string): void {
  message.warning(reason)
  const form = [...document.querySelectorAll('[role="dialog"]')].at(-1) ?? document
  findMissingField(form, reason)?.focus()
}

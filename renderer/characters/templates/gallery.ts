/*
 * Filters the built-in character templates and holds the state of their gallery. The filter is a
 * plain function over fixed data, while `useTemplateActions` remembers which picture each template
 * shows and copies or saves it. `busy` ties these together: while a picture is copied or
 * downloaded, no second action starts and no template can be turned to another picture.
 */
import { platformApi } from '@renderer/platform/api'
import {
  CHARACTER_TEMPLATE_DATA,
  type CharacterTemplate,
  type CharacterTemplateCategory,
  THEME_LABELS,
} from '@shared/characters/templates'
import { matchesQuery, normalizeQuery } from '@shared/text/search'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { onScopeDispose, proxyRefs, reactive, ref } from 'vue'

export type TemplateActions = ReturnType<typeof useTemplateActions>

const CONFIRMATION_MS = 1600

/** Every word of the search must occur. */
export function filterCharacterTemplates(
  category: CharacterTemplateCategory,
  search: string,
  gender = 'all',
  theme = 'all',
) {
  const terms = normalizeQuery(search).split(/\s+/)
  // A filter of 'all' is in both lists and lets every template pass; another value must equal the
  // template's own.
  return CHARACTER_TEMPLATE_DATA.filter(
    (template) =>
      template.category === category &&
      ['all', template.gender].includes(gender) &&
      ['all', template.theme].includes(theme) &&
      terms.every((term) =>
        matchesQuery(term, template.name, THEME_LABELS[template.theme], ...template.tags, template.prompt),
      ),
  )
}

/** Which picture each template shows, and how pictures and prompts leave the gallery. */
export function useTemplateActions() {
  const message = useMessage()
  // Keyed by template id; a template that was never turned has no entry and shows picture 0.
  const indexes = reactive(new Map<string, number>())
  const failedPictures = reactive(new Set<string>())
  /** "<action>:<file name>" of the one picture action that may run. */
  const busy = ref('')
  /** "prompt:<template id>" or "image:<file name>", for a moment after a copy. */
  const copied = ref('')
  let timer: ReturnType<typeof setTimeout> | undefined
  // Keeps the timer from running on after the gallery is gone.
  onScopeDispose(() => clearTimeout(timer))

  const indexOf = ({ id }: CharacterTemplate) => indexes.get(id) ?? 0
  const pictureOf = (template: CharacterTemplate) => template.images[indexOf(template)]?.fileName ?? ''

  function step(template: CharacterTemplate, direction: 1 | -1): void {
    // Adding the length keeps a step back from going negative: with 3 pictures, going back from 0
    // gives (0 - 1 + 3) % 3 = 2.
    const { length } = template.images
    if (!busy.value) indexes.set(template.id, (indexOf(template) + direction + length) % length)
  }

  function confirmCopy(key: string): void {
    copied.value = key
    // Without this, the timer of an earlier copy would blank the mark of a later one too soon.
    clearTimeout(timer)
    timer = setTimeout(() => (copied.value = ''), CONFIRMATION_MS)
  }

  async function copyPrompt({ id, prompt }: CharacterTemplate): Promise<void> {
    try {
      await navigator.clipboard.writeText(prompt)
      confirmCopy(`prompt:${id}`)
      message.success('提示词已复制')
    } catch {
      message.error('提示词复制失败，请重试')
    }
  }

  async function imageAction(template: CharacterTemplate, action: 'copy' | 'download'): Promise<void> {
    if (busy.value) return
    const fileName = pictureOf(template)
    busy.value = `${action}:${fileName}`
    try {
      // The action is part of the method name, so 'copy' calls `copyCharacterTemplateImage`.
      const answer = await platformApi[`${action}CharacterTemplateImage`]({
        templateId: template.id,
        imageIndex: indexOf(template),
      })
      // A cancelled save is no failure and gets no message; `finally` still frees `busy`.
      if (!answer.success && answer.cancelled) return
      if (!answer.success) throw new Error(answer.error || '操作失败，请重试')
      if (action === 'copy') confirmCopy(`image:${fileName}`)
      message.success(action === 'copy' ? '图片已复制，可直接粘贴' : '图片已保存')
    } catch (error) {
      message.error(errorMessage(error, '图片操作失败，请重试'))
    } finally {
      busy.value = ''
    }
  }

  return proxyRefs({ busy, copied, failedPictures, indexOf, pictureOf, step, copyPrompt, imageAction })
}

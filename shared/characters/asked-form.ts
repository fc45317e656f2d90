// Requests that make or complete a character ask what its pictures show. No word list knows all beings.
import { trimmedText } from '@shared/values'
import { formTag, isFormTag } from './form'
import { CHARACTER_FORMS } from './types'

export const FORM_CHOICES = CHARACTER_FORMS.join(' | ')

/** The answer outweighs all texts of a card, so it must not tell what somebody was born as. */
export const FORM_RULE =
  'form 写这个角色在画面上是什么：看上去是人的都是 human，化作人形的狐妖、鬼魂和仿生人也是；动物是 animal，会说话、穿衣服的动物也是；其余的是 nonhuman，如怪兽、精怪、机器人和有生命的物件。'

const WORDS = [
  ['nonhuman', /^non-?human|^非人|^其[他它]/i],
  ['animal', /^animal|^动物/i],
  ['human', /^human|^人/i],
] as const

/** The traits of an answer, with its form as a tag that the program reads. It stands first, where no limit cuts it off. */
export function tagsWithForm(tags: readonly string[], form: unknown): string[] {
  const stated = WORDS.find(([, words]) => words.test(trimmedText(form)))?.[0]
  return stated ? [formTag(stated), ...tags.filter((tag) => !isFormTag(tag))] : [...tags]
}

/** Several readings of one character may have seen it in several shapes. The first is the one that it usually has. */
export function withOneForm(tags: readonly string[]): string[] {
  const form = tags.find(isFormTag)
  return tags.filter((tag) => tag === form || !isFormTag(tag))
}

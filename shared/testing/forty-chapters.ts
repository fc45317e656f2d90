// What readers note of the people of a novel, each chapter by itself, and who these people are.
import { tellingAliases } from '@shared/characters/aliases'

export interface NotedPerson {
  name: string
  aliases: string[]
  form: 'human' | 'nonhuman' | 'unknown'
}

interface Noted extends Partial<NotedPerson> {
  name: string
  from: number
  to?: number
}

const NOTED: Noted[] = [
  // A heroine in disguise, under three names.
  { name: '沈昭宁', aliases: ['沈砚'], from: 1, to: 10 },
  { name: '沈砚', from: 11, to: 30 },
  { name: '昭阳公主', aliases: ['沈昭宁'], from: 31, to: 40 },
  // A fox spirit, whose shape changes or isn't told.
  { name: '苏小白', form: 'nonhuman', from: 5, to: 8 },
  { name: '苏小白', form: 'human', from: 9, to: 20 },
  { name: '苏小白', form: 'unknown', from: 21, to: 23 },
  // Strangers with one title.
  { name: '悦来客栈掌柜', aliases: ['掌柜'], from: 2, to: 3 },
  { name: '当铺掌柜', aliases: ['掌柜'], from: 18, to: 19 },
  { name: '沈怀远', aliases: ['侯爷'], from: 4, to: 30 },
  { name: '顾廷', aliases: ['侯爷'], from: 12, to: 36 },
  { name: '林晚的母亲', aliases: ['母亲', '姨妈'], from: 6 },
  { name: '周渡的母亲', aliases: ['母亲', '姨妈'], from: 22, to: 24 },
  // The narrator's own.
  { name: '母亲', from: 1, to: 40 },
]

export const FORTY_CHAPTERS: NotedPerson[][] = Array.from({ length: 40 }, (_, at) =>
  NOTED.filter(({ from, to = from }) => at + 1 >= from && at + 1 <= to).map(
    ({ name, aliases = [], form = 'human' }) => ({ name, aliases, form }),
  ),
)

/** Each with all names that tell who is meant. */
export const PEOPLE_OF_FORTY_CHAPTERS = [
  ['沈昭宁', '沈砚', '昭阳公主'],
  ...['苏小白', '悦来客栈掌柜', '当铺掌柜', '沈怀远', '顾廷', '林晚的母亲', '周渡的母亲', '母亲'].map((name) => [name]),
]
  .map((names) => names.toSorted().join())
  .sort()

export const peopleFound = (found: readonly { name: string; aliases?: readonly string[] }[]): string[] =>
  found.map(({ name, aliases }) => [name, ...tellingAliases(aliases)].sort().join()).sort()

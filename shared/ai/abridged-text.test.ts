import { expect, it } from 'vitest'
import { isAbridged, lacksEnd } from './abridged-text'
import { doubtAbout } from './doubtful-text'

const lines = Array.from(
  '甲乙丙丁戊己庚辛壬癸子丑',
  (name, at) => `${name}掌柜把第${at + 1}本账册推过来，说这笔${name}字号的银子还没有对上。`,
)
const CHAPTER = lines.join('\n')
const scene = (number: number) => `3-${number} 夜 内 账房\n${lines.slice(number * 3, number * 3 + 3).join('\n')}`
const EPISODE = [1, 2, 3].map(scene).join('\n')
const NEW_END =
  '灯花爆了一下，他合上账册，起身推开后门，河面上一条船也没有，只剩缆绳还在水里轻轻晃着，像刚刚有人来过又走了。'

it.each([
  ['the first half', lines.slice(0, 5).join('\n'), CHAPTER],
  ['the middle, in other words', lines.slice(3, 8).join('\n').replaceAll('推过来', '递来'), CHAPTER],
  ['the last part', lines.slice(6).join('\n'), CHAPTER],
  ['two scenes of three', [1, 2].map(scene).join('\n'), EPISODE],
])('%s is no whole text', (_case, text, given) => {
  expect(isAbridged(text, given)).toBe(true)
})

it.each([
  ['the same text', CHAPTER, CHAPTER],
  ['a text in other words', CHAPTER.replaceAll('推过来', '递来').replaceAll('还没有', '仍没'), CHAPTER],
  ['a new end', [...lines.slice(0, 9), NEW_END].join('\n'), CHAPTER],
  ['an episode with a mended line', EPISODE.replace('还没有对上', '不对'), EPISODE],
])('%s is whole', (_case, text, given) => {
  expect(isAbridged(text, given)).toBe(false)
})

it('a text that points to the old one is doubted, unless the author wrote that', () => {
  for (const gap of [
    '（后文保持不变）',
    '……（其余内容同原文）',
    '（以下省略）',
    '【本场不变】',
    '（余下部分保持原样）',
    '（后略）',
    '（其余段落与原稿一致）',
    '（以下对白不变）',
  ]) {
    expect(doubtAbout(`${CHAPTER}\n${gap}`, { given: CHAPTER })).toBe('AI 略去了一部分')
    expect(doubtAbout(`${CHAPTER}\n${gap}`, { given: `${CHAPTER}\n${gap}` })).toBeUndefined()
  }
})

it('a script in new words has to come to the end of the old one', () => {
  const old = [
    '△ 沈念抱着病历跑过走廊，撞上一个拄拐的老人。',
    '老人：姑娘，你脖子上的玉，哪儿来的？',
    '沈念（护住玉佩）：我妈留给我的。',
    '△ 老人的拐杖掉在地上。',
    '△ 沈念站在沈家老宅的铁门外，按下门铃。',
    '管家（隔着门）：找谁？',
    '沈念（举起玉佩）：找丢了二十年孩子的人。',
    '△ 管家的手停在门闩上，回头望向二楼的窗。',
    '△ 铁门缓缓打开，灯一盏一盏亮起来。',
  ].join('\n')
  const first = [
    '△【特写】一枚青玉从沈念领口滑出，晃动。',
    '老人（声音发颤）：姑娘，你脖子上的玉，哪儿来的？',
    '沈念（下意识攥住，后退半步）：我妈留给我的。',
    '△【低机位】拐杖砸在地砖上，弹了两下。老人双手悬在半空。',
  ].join('\n')
  const rest = [
    '管家（隔着门，冷淡）：找谁？',
    '△【特写】玉佩举到猫眼前，灯光穿过玉身。',
    '沈念：找丢了二十年孩子的人。',
    '△【升镜头】铁门向两侧滑开，从门廊到二楼，灯一盏接一盏亮起来。',
  ].join('\n')
  expect([lacksEnd(first, old), lacksEnd(`${first}\n${rest}`, old)]).toEqual([true, false])
})

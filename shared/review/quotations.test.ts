import { expect, it } from 'vitest'
import { compileRewording } from './quotations'

const SCRIPT = [
  '3-1 夜 外 渡口',
  '人物：林晚、沈砚、船夫',
  '△ 沈砚意识到自己上了当。',
  '船夫（抬眼）：还过江？',
  '林晚（冷笑）：重新谈？你当我这条命是零头吗？',
  '林晚（平静）：走。',
].join('\n')

it.each([
  ['△ is there already', '沈砚意识到自己上了当。', '△ 沈砚按住账本。', '△ 沈砚按住账本。'],
  ['△ was quoted alone', '△ 沈砚意识到自己上了当。', '沈砚按住账本。', '△ 沈砚按住账本。'],
  ['an action becomes speech', '沈砚意识到自己上了当。', '沈砚（低声）：你换了账本。', '沈砚（低声）：你换了账本。'],
  ['a speaker is there already', '还过江？', '船夫（斜眼）：找死？', '船夫（斜眼）：找死？'],
  ['a speaker was quoted alone', '船夫（抬眼）：还过江？', '找死？', '船夫（抬眼）：找死？'],
  ['a state was quoted alone', '（抬眼）：还过江？', '找死？', '船夫（抬眼）：找死？'],
  ['speech becomes an action', '还过江？', '△ 船夫收起跳板。', '△ 船夫收起跳板。'],
  ['words before a colon name nobody', '还过江？', '记住：江里有人。', '船夫（抬眼）：记住：江里有人。'],
  ['the end of a speech', '你当我这条命是零头吗？', '林晚（冷笑）：我值几两？', '林晚（冷笑）：重新谈？我值几两？'],
  ['a wording that is handed over', '还过江？', '改为：找死？', '船夫（抬眼）：找死？'],
  ['the first of two', '还过江？', '方案一：找死？\n方案二：下来！', '船夫（抬眼）：找死？'],
  [
    'two lines without their speakers',
    '船夫（抬眼）：还过江？\n林晚（冷笑）：重新谈？你当我这条命是零头吗？',
    '找死？\n我值几两？',
    '船夫（抬眼）：找死？\n林晚（冷笑）：我值几两？',
  ],
])('gives a line one mark: %s', (_case, quote, wording, expected) => {
  const { sourceText, replacementText, start } = compileRewording(SCRIPT, quote, wording)
  const at = SCRIPT.indexOf(quote) + start
  expect(SCRIPT.slice(at, at + sourceText.length)).toBe(sourceText)
  const changed = SCRIPT.slice(0, at) + replacementText + SCRIPT.slice(at + sourceText.length)
  expect(
    changed
      .split('\n')
      .filter((line) => !SCRIPT.includes(line))
      .join('\n'),
  ).toBe(expected)
})

it.each(['007', '？？？', '「影子」', 'O’Brien', '林晚、沈砚'])('knows %s for a speaker', (name) => {
  const script = `${SCRIPT}\n${name}：别动！`
  const told = (quote: string, wording: string) => {
    const { sourceText, replacementText, start } = compileRewording(script, quote, wording)
    const at = script.indexOf(quote) + start
    return script.slice(0, at) + replacementText + script.slice(at + sourceText.length)
  }
  const expected = `${SCRIPT}\n${name}：站住！`
  expect([told(`${name}：别动！`, '站住！'), told('别动！', `${name}：站住！`)]).toEqual([expected, expected])
})

it.each([
  ['08:30，船来了。', '09:00，船来了。'],
  ['《灯船：归来》上映了。', '那部片子上映了。'],
])('takes no part of %s for a speaker', (line, wording) => {
  expect(compileRewording(line, line, wording).replacementText).toBe(wording)
})

it('takes （删除） for a deletion', () => {
  expect(compileRewording(SCRIPT, '林晚（平静）：走。', '（删除）')).toMatchObject({
    isDeletion: true,
    replacementText: '',
  })
  expect(compileRewording(SCRIPT, '走。', '（删除）').sourceText).toBe('林晚（平静）：走。')
})

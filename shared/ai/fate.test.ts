import { isRetryableExtractionError } from '@shared/extraction/retry'
import { expect, test } from 'vitest'
import { type Fate, fateOf, tellsOfLine, withFate } from './fate'
import { filterRefusal, refusedBy } from './refusal'

const failed = (message: string, diagnostic: object = {}, more: object = {}) =>
  Object.assign(new Error(message), { received: { text: '', meta: { diagnostic, ...more } } })
const answered = (status: number, said = '') => failed(`写作模型请求失败（${status}）：${said}`, { statusCode: status })

test.each<[what: string, error: Error, fate: Fate | undefined, isLineDown: boolean]>([
  ['nobody reached', failed('与模型的连接失败', { errorCode: 'ECONNREFUSED' }), 'untaken', true],
  ['no login without a connection', failed('', { errorCode: 'AUTH_SESSION_REFRESH_FAILED' }), 'untaken', true],
  ['busy', answered(429), 'untaken', true],
  ['down', answered(503), 'untaken', true],
  ['worded anew', new Error('第3集失败', { cause: answered(503) }), 'untaken', true],
  [
    'busy after a first answer',
    failed('写作模型请求失败（503）', { statusCode: 503 }, { usage: { totalTokens: 9 } }),
    undefined,
    true,
  ],
  [
    'busy behind a first answer',
    Object.assign(failed('写作模型请求失败（503）', {}, { usage: { totalTokens: 9 } }), { cause: answered(503) }),
    undefined,
    true,
  ],
  ['perhaps paid', answered(504), undefined, true],
  ['broken off', failed('与模型的连接在回答途中断开（terminated），请检查网络后重试。'), undefined, true],
  ['thoughts only', failed('AI 上游本次只返回了思考过程'), undefined, false],
  ['an empty account', answered(402), 'unpayable', false],
  ['one that says so with 429', answered(429, '模型账户余额不足'), 'unpayable', false],
  ['a key that is refused', answered(403), 'unpayable', false],
  ['a filter', failed(filterRefusal()), 'refused', false],
  ['a filter in unknown words', answered(400, 'it breaches our rules'), 'refused', false],
  ['a model that quotes the story', refusedBy('抱歉，我无法描写呼吸机超时报警（503）。'), 'refused', false],
  ['a check that does', withFate('unusable', new Error('台词“网络中断了，余额不足！”')), 'unusable', false],
  ['a chapter that is gone', new Error('对应章节已不存在'), undefined, false],
])('%s', (_, error, fate, isLineDown) => {
  expect([fateOf(error), tellsOfLine(error)]).toEqual([fate, isLineDown])
  if (fate && fate !== 'untaken') expect(isRetryableExtractionError(error)).toBe(false)
})

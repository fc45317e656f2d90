import { expect, test } from 'vitest'
import { wordedJimengFailure } from './wordings'

test.each([
  ['JIMENG_LOCAL_BROWSER_INVALID_RESPONSE: HTTP 502', '即梦没有正常回应这次提交'],
  ['JIMENG_LOCAL_BROWSER_HTTP_403', '即梦没有正常回应这次提交'],
  ['JIMENG_LOCAL_BROWSER_UNAVAILABLE: 请安装或修复 Microsoft Edge/Google Chrome。', '请安装或修复'],
  ['请求失败: 输入内容不合规 (错误码: 2038)', '请求失败: 输入内容不合规'],
])('%s is told in words', (message, words) => expect(wordedJimengFailure(message)).toMatch(new RegExp(`^${words}`)))

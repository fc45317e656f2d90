import type { AssistantMessage } from '@shared/assistant/types'
import { expect, it } from 'vitest'
import { saidBefore } from './said-before'

const asks = (content: string): AssistantMessage => ({ id: '', role: 'user', content })
const answers = (content: string, ending = {}): AssistantMessage => ({ id: '', role: 'assistant', content, ...ending })

it('keeps what was said, however often a question was stopped, refused and asked again', () => {
  const said = [asks('写雨夜'), answers('雨落了一夜。'), asks('加一条船'), answers('船到', { isCanceled: true })]
  const tries = [
    asks('再冷一些'),
    answers('已停止生成', { isCanceled: true }),
    asks('再冷一些'),
    answers('处理失败：断线', { isError: true }),
  ]
  expect(saidBefore([...said, ...tries], '再冷一些')).toEqual(said)
  expect(saidBefore([...said, ...tries.slice(0, 2)], '也短一些')).toEqual([...said, asks('再冷一些')])
})

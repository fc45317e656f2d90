import { expect, test } from 'vitest'
import { createPreparedDialogs } from './dialogs'

test('a question is told to the page, and goes on once its author has agreed to just that', async () => {
  const { dialogs, answering } = createPreparedDialogs('/')
  const ask = (detail: string, agreedTo?: string) =>
    answering({ agreedTo }, () =>
      dialogs.message({
        title: '归档不完整',
        message: '缺 1 个文件',
        detail,
        buttons: ['取消', '仍然导出'],
        cancelId: 0,
      }),
    )
  const { result, question } = await ask('林晚：1.png')
  expect([result, question?.goOn, question?.text]).toEqual([0, '仍然导出', '缺 1 个文件\n\n林晚：1.png'])
  expect(await ask('林晚：1.png', question?.text)).toMatchObject({ result: 1, question: undefined })
  expect(await ask('周屿：1.png', question?.text)).toMatchObject({ result: 0, question: { goOn: '仍然导出' } })
})

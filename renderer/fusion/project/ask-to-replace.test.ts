import type { Confirm, Question } from '@renderer/design/confirm'
import { expect, test } from 'vitest'
import { askToReplace } from './ask-to-replace'

const item = (summary: string) => ({ title: '第3集：甲', conflict: '', summary })

test('what is written while the question is open is asked about, too', async () => {
  let present = [item('作者重写的')]
  const asked: string[] = []
  const confirm = async ({ content }: Question) => {
    asked.push(content)
    if (asked.length === 1) present = [item('又改了')]
    return true
  }
  expect(await askToReplace(confirm, '集纲', () => present)).toBe('replace')
  expect(asked).toEqual([expect.stringContaining('作者重写的'), expect.stringContaining('又改了')])
})

test('its author may keep what is there, or think better of it', async () => {
  const ask = (confirm: Confirm) => askToReplace(confirm, '集纲', () => [item('甲')])
  expect(await ask(async ({ acceptOther }) => acceptOther?.() ?? false)).toBe('keep')
  expect(await ask(async () => false)).toBeUndefined()
})

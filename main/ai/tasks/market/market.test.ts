// The two tasks that take the opening of a ranked book apart: what they ask, and which replies they send back.
import { startModelClient } from '@main/ai/model/testing'
import { aTaskRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import type { AiTaskContext } from '@shared/ai/types'
import { expect, test } from 'vitest'
import { getTaskHandler } from '../registry'
import { marketHandlers } from './handlers'

const CHAPTER = 'market-chapter-deconstruct'
const OPENING = 'market-novel-deconstruct'
const BOOK = { platform: 'qidian', novelTitle: '夜渡', novelAuthor: '沈舟' }

test.each<[AiTaskKind, AiTaskContext, string[]]>([
  [
    CHAPTER,
    { ...BOOK, novelTags: ['仙侠', '热血'], chapterIndex: 2, chapterTitle: '灯', chapterContent: '灯亮了。' },
    [
      '平台：起点\n作品：夜渡\n作者：沈舟\n标签：仙侠、热血\n章节序号：2\n章节标题：灯\n\n章节正文：\n灯亮了。',
      '\n5. ',
      '"nodes": [',
    ],
  ],
  [
    OPENING,
    { ...BOOK, novelTags: [], description: '一盏灯', chapterLimit: 4, chapterOutlines: [{ chapterIndex: 1 }] },
    ['前 4 章的细纲', '标签：暂无\n简介：一盏灯', '[\n  {\n    "chapterIndex": 1\n  }\n]', '\n7. ', '"risks": ['],
  ],
])('%s', (task, context, inOrder) => {
  const handler = getTaskHandler(task)
  const { user } = handler.buildPrompt(buildPromptInput({ task, context }, [], undefined, handler))
  let rest = user
  for (const text of inOrder) {
    expect(rest).toContain(text)
    rest = rest.slice(rest.indexOf(text))
  }
  expect(user).not.toMatch(/undefined|\[object Object\]|\n8\. /)
})

test('a reply without substance is sent back, and one with gaps is filled up', async () => {
  const ask = (task: AiTaskKind, ...replies: object[]) =>
    startTestAi(
      marketHandlers,
      replies.map((reply) => JSON.stringify(reply)),
    ).service.runAiTask(aTaskRequest(task))
  const empty = { nodes: [{ event: ' ' }], reusableTechniques: ['先抑后扬'] }
  expect((await ask(CHAPTER, empty, { nodes: [{ event: '灯亮' }, '多余'] })).result).toEqual({
    summary: '',
    nodes: [{ event: '灯亮', purpose: '', emotion: '', hook: '' }],
    reusableTechniques: [],
  })
  const sentences = { summary: '立人', nodes: ['灯亮', '灯灭'] }
  expect((await ask(CHAPTER, sentences)).result).toMatchObject({ nodes: [{ event: '灯亮' }, { event: '灯灭' }] })
  const named = {
    summary: '立人',
    nodes: [
      { 事件: '灯亮', 作用: '立人' },
      { title: '灯灭', content: '他走了' },
    ],
  }
  expect((await ask(CHAPTER, { result: named })).result).toMatchObject({
    nodes: [
      { event: '灯亮', purpose: '立人' },
      { event: '灯灭\n他走了', purpose: '' },
    ],
  })
  const noText = { risks: ['写滥'] }
  await expect(ask(OPENING, noText, noText)).rejects.toThrow('AI 的回答缺少必要的内容')
  expect((await ask(OPENING, { genre: '仙侠' })).result).toMatchObject({ genre: '仙侠', openingHook: '', risks: [] })
  const freely = {
    pacingStructure: { 第1章: '先压后放', 第2章: ['搜身', '交册'] },
    reusablePatterns: [{ pattern: '先讨小账', chapter: 1 }],
    risks: '写滥',
  }
  expect((await ask(OPENING, freely)).result).toMatchObject({
    pacingStructure: '第1章：先压后放\n第2章：搜身\n交册',
    reusablePatterns: ['先讨小账\n1'],
    risks: ['写滥'],
  })
})

test('both run offline', async () => {
  const { model } = await startModelClient()
  for (const task of [CHAPTER, OPENING] as const) {
    const { service } = startTestAi(marketHandlers, [], { model })
    expect((await service.runAiTask(aTaskRequest(task))).meta.error).toBeFalsy()
  }
})

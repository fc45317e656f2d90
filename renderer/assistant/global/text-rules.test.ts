import { aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { pastedEpisodes } from './episode-import'
import { parseLabeledText, writeLabeledText } from './labeled-text'
import { resolveSkillCommandActivation } from './skill-commands'

test.each([
  ['/skill story-guide', 'story-guide', 'required', '请先加载这个 Skill，然后询问我需要提供的输入。'],
  [' /SKILL fernquill 改写\n这段 ', 'fernquill', 'required', '改写\n这段'],
  ['/fernq 这段', 'fernquill', undefined, '这段'],
  ['/FERNQUILL', undefined, undefined, undefined],
  ['/skill 我的文风 改写', '我的文风', 'required', '改写'],
  ['/SKILL guide，改写', undefined, undefined, undefined],
])('the command %j', (prompt, id, mode, body) => {
  const command = resolveSkillCommandActivation(prompt)
  expect([command?.forcedSkillIds[0], command?.executionPolicy?.mode, command?.agentPrompt.split('\n\n')[1]]).toEqual([
    id,
    mode,
    body,
  ])
})

test.each([
  ['第3集是不是太慢了？', []],
  ['导入第01集：开局\n第02集：反转', ['第1集：开局', '第2集：反转']],
  ['第3集节奏太慢\n第4集反转太早\n这两集怎么改？', []],
  ['录入世界观：第三集提到的渡口只有一条船', []],
  ['第1集《夜航》\n她上了船。\n第2集【下】', ['第1集：《夜航》', '第2集：【下】']],
  ['录入：第十二集', ['第12集']],
  ['第1集｜夜航\n第2集——重逢\n第3集 · 对质', ['第1集：夜航', '第2集：重逢', '第3集：对质']],
  ['请导入下面的分集集纲：\n第1集，她上了船。\n第2集，重逢。', ['第1集：她上了船', '第2集：重逢']],
  ['第3集，节奏太慢。\n第4集，反转太早。', []],
  ['第1-10集：开局\n第1集：夜航\n第2集：重逢', ['第1集：夜航', '第2集：重逢']],
  ['第1-3集：夜航\n第4集：重逢\n第5集：对质', []],
  [
    '### 第1集：夜航\n**第2集：重逢**\n1. **第3集** 对质\n1、【第4集】灯灭',
    ['第1集：夜航', '第2集：重逢', '第3集：对质', '第4集：灯灭'],
  ],
  ['1. Episode 3: The Return. Part one\nepisode 4 x\n- Episode 0', ['第3集：The Return', '第1集']],
  [`第1集：${'长'.repeat(29)}\r\n　第 ２ 集、反转。后话`, [`第1集：${'长'.repeat(28)}…`, '第2集：反转']],
])('the episodes in %j', (prompt, titles) => {
  expect(pastedEpisodes(prompt, aProject({ projectKind: 'short-drama' })).map(({ title }) => title)).toEqual(titles)
  expect(pastedEpisodes(prompt, aProject())).toEqual([])
})

test('a line that names its own episode stays in it', () => {
  const first = '第12集 重逢\n她认出了他。\n第7集团军进城。\n\n第12集结尾：灯灭了。'
  const items = pastedEpisodes(`${first}\n第13集 对质`, aProject({ projectKind: 'short-drama' }))
  expect(items).toMatchObject([{ title: '第12集：重逢', summary: first }, { title: '第13集：对质' }])
})

test('a text whose lines read like labels comes back as it was', () => {
  const fields = [
    ['冲突', '退婚'],
    ['摘要', '开场。\n冲突：她不签字\n 摘要: 缩进的一行'],
  ] as const
  const labels = fields.map(([label]) => label)
  expect([...parseLabeledText(writeLabeledText(fields), labels)]).toEqual(fields)
  const typed = parseLabeledText('冲突：退婚\n摘要：开场。\n冲突：她不签字', labels)
  expect(Object.fromEntries(typed)).toEqual({ 冲突: '退婚', 摘要: '开场。\n冲突：她不签字' })
})

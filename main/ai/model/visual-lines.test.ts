import { defaultModelLists } from '@local-cloud/routes/models'
import type { AiSettingsInput } from '@shared/ai/types'
import { expect, it } from 'vitest'
import { createVisualLines } from './visual-lines'

const { llm } = defaultModelLists('', '', '')
const linesWithout = (pattern: RegExp) =>
  createVisualLines({ fetchDuskmereWritingModels: async () => llm.filter(({ value }) => !pattern.test(value)) })

it.each([
  ['gpt-5.4', /none/, 'gpt-5.4'],
  ['unknown', /none/, 'gpt-5.6-sol'],
  ['gpt-5.6-sol', /sol/, 'gpt-5.4'],
  ['gpt-5.4', /responses/, '当前云端账号没有可用于 Codex 图片输入的 GPT 线路'],
])('the managed route %s on an account without %s is %s', async (wanted, missing, outcome) => {
  const route = linesWithout(missing).resolveManagedCodexVisionModel(wanted)
  expect(await route.then(({ id }) => id, String)).toContain(outcome)
})

it("leaves a line that is no GPT line for a saved one, with that line's own address", async () => {
  const { prepareGptVisualAnalysisModelSettings: prepare } = linesWithout(/none/)
  const settings: AiSettingsInput = { provider: 'anthropic', model: 'gpt-4o', apiKey: 'of-the-first' }
  await expect(prepare(settings)).rejects.toThrow('未找到可用的 GPT 视觉线路')

  const line = {
    provider: 'custom',
    baseUrl: 'https://saved.test/v1',
    apiKey: '',
    modelSelectionMode: 'manual',
  } as const
  settings.aiProfiles = [{ id: 'saved', name: 'GPT-5 线路', model: 'relay', ...line }]
  expect(await prepare(settings)).toEqual({ model: 'gpt-5.4', label: 'GPT-5 线路' })
  expect(settings).toMatchObject(line)
})

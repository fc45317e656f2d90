import { startStore } from '@renderer/testing/store-fixture'
import { changeEpisode } from '@shared/fusion/board'
import { aDraft, aScript } from '@shared/fusion/testing'
import { fusionWords } from '@shared/fusion/words'
import { normalizeAiRun } from '@shared/knowledge/ai-runs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { GenerationRequest } from './generation/request'
import { useFusionActions } from './use-fusion-actions'
import { useFusionBoard } from './use-fusion-board'

vi.mock('@renderer/design/confirm', () => ({ useConfirm: () => async () => true }))

test('a rewriting that has failed is asked for again in the same words, one that is done anew', async () => {
  const script = { screenplay: '△ 林晚踏上跳板。' }
  const answers = [
    { success: false, error: '余额不足' } as const,
    { success: true, result: { script }, meta: normalizeAiRun({ id: 'run' }) } as const,
  ]
  const { store } = await startStore(undefined, { generateAi: async () => answers.shift()! })
  store.createFusionProject({
    ...{ projectKind: 'short-drama', targetEpisodeCount: 20, targetPlatform: '', dramaMode: 'domestic' },
  })
  const studio = useFusionBoard()
  const episode = { draft: aDraft(), scriptDraft: aScript() }
  studio.updateState((board) => changeEpisode(board, 1, (held) => ({ ...held, ...episode })))

  const opened: GenerationRequest[] = []
  const told: string[] = []
  const tell = (text: string) => told.push(text)
  const messages = { success: tell, info: tell, warning: tell, error: tell }
  const dialogs = { ask: (request: GenerationRequest) => opened.push(request), closePreview() {} }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const actions = scope.run(() => useFusionActions(ref(fusionWords('short-drama')), messages, dialogs))!
  const range = { start: 1, end: 1, isRewrite: false }
  for (const known of ['', '让反转提前到中段', '']) {
    actions.requestEpisodeScriptGeneration(1)
    expect(opened.at(-1)?.instruction).toBe(known)
    const earlier = told.length
    opened.at(-1)?.submit({ ...range, instruction: '让反转提前到中段' })
    await expect.poll(() => told.length).toBeGreaterThan(earlier)
  }
})

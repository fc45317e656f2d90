import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { waitFor } from '@tests/waits'
import { expect, test, vi } from 'vitest'
import { runScriptSplit } from '../split/run'
import { useScreenplayWorkflowEntry } from './use-screenplay-workflow'
import { useScreenplayWorkflow } from './view'

vi.mock('@renderer/ai/screenplay-task')
vi.mock('../split/run')
const tell = vi.hoisted(() => vi.fn<(text: string) => void>())
vi.mock('naive-ui', () => ({
  useMessage: () => ({ success: tell, warning: tell, error: tell, info: tell, loading: tell }),
}))

test('who begins the workflow anew gets a new storyboard, too; a new number of the episode begins nothing anew', async () => {
  vi.mocked(runScreenplayTask).mockResolvedValue({ draftText: '候选剧本' } as never)
  const library = libraryOf(1)
  const [project] = library.projects
  const { store } = await startStore({ ...library, projects: [{ ...project!, projectKind: 'short-drama' }] })
  const view = useScreenplayWorkflow()
  const { handleScreenplayWorkflowConfirm: start } = useScreenplayWorkflowEntry()
  const skill = { id: 'fine-storyboard-v1', name: '精细分镜', version: '1', scope: 'cloud' } as const
  let number = 0
  function renumber(): void {
    store.updateChapter('p1-c1', { content: `<p>${++number}-1 仓库 夜 内</p><p>林晚：谁在里面？</p>` })
  }
  async function run(goesOn?: boolean): Promise<unknown> {
    renumber()
    const ended = start('full-screenplay', store.chapters[0]!, skill, 'gpt-5.4', '', async () => goesOn)
    await waitFor(() => expect(view.gate).toBeDefined())
    renumber()
    view.gate!.answer(true)
    await ended
    const { sourceTextOverride, askToContinue } = vi.mocked(runScriptSplit).mock.lastCall![3]!
    return [sourceTextOverride, await askToContinue?.(1)]
  }
  expect([await run(), await run(true), await run(false)]).toEqual(
    [true, true, false].map((isKept) => ['候选剧本', isKept]),
  )
  // Nobody has the studio open, where the question stands.
  expect(tell.mock.calls.filter(([text]) => text.includes('在等你决定'))).toHaveLength(3)
})

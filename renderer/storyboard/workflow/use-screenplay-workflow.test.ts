import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { waitFor } from '@tests/waits'
import { expect, test, vi } from 'vitest'
import { runScriptSplit } from '../split/run'
import { useScreenplayWorkflowEntry } from './use-screenplay-workflow'
import { useScreenplayWorkflow } from './view'

vi.mock('@renderer/ai/screenplay-task')
vi.mock('../split/run')
vi.mock('naive-ui', () => {
  const tell = () => {}
  return { useMessage: () => ({ success: tell, warning: tell, error: tell, info: tell, loading: tell }) }
})

test('who begins the workflow anew gets a new storyboard, too', async () => {
  vi.mocked(runScreenplayTask).mockResolvedValue({} as never)
  const library = libraryOf(1)
  const [project] = library.projects
  const { store } = await startStore({ ...library, projects: [{ ...project!, projectKind: 'short-drama' }] })
  const view = useScreenplayWorkflow()
  const { handleScreenplayWorkflowConfirm: start } = useScreenplayWorkflowEntry()
  const skill = { id: 'fine-storyboard-v1', name: '精细分镜', version: '1', scope: 'cloud' } as const
  async function run(goesOn?: boolean): Promise<unknown> {
    const ended = start('review-then-fine', store.chapters[0]!, skill, 'gpt-5.4', '', async () => goesOn)
    await waitFor(() => view.gate!.answer(true))
    await ended
    return vi.mocked(runScriptSplit).mock.lastCall?.[3]?.askToContinue?.(1)
  }
  expect([await run(), await run(true), await run(false)]).toEqual([true, true, false])
})

import { startStore } from '@renderer/testing/store-fixture'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { NMessageProvider } from 'naive-ui'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createApp, h, ref } from 'vue'
import type { AdaptationDriver } from '../driver/types'
import { aRun } from '../testing'
import CardDetail from './CardDetail.vue'

const confirm = vi.hoisted(() => vi.fn<(question: { content: string }) => Promise<boolean>>())
vi.mock('@renderer/design/confirm', () => ({ useConfirm: () => confirm }))
vi.mock('naive-ui', async (original) => ({
  ...(await original<object>()),
  NSelect: ({ options, ...props }: { options: { value: string }[]; 'onUpdate:value': (value?: string) => void }) =>
    h('button', { ...props, onClick: () => props['onUpdate:value'](options[0]?.value) }),
}))

test('a card is merged into the one that was picked only when its author says so', async () => {
  await startStore()
  let run: AdaptationRun = aRun({ plotCards: ['渡口', '雨夜'].map((title) => ({ id: title, title, synopsis: title })) })
  const driver = {
    loading: ref(false),
    updateRun: (change: (held: AdaptationRun) => AdaptationRun) => (run = change(run)),
  } as unknown as AdaptationDriver
  const page = document.createElement('div')
  const app = createApp(() => h(NMessageProvider, () => h(CardDetail, { driver, run, card: run.plotCards[0]! })))
  app.mount(page)
  onTestFinished(() => app.unmount())
  const pick = () => page.querySelector<HTMLElement>('[aria-label="并入另一张卡"]')!.click()

  const before = run
  confirm.mockResolvedValueOnce(false)
  pick()
  await vi.waitFor(() => expect(confirm.mock.lastCall?.[0].content).toContain('“渡口”的情节会接到“雨夜”上'))
  expect(run).toBe(before)
  confirm.mockResolvedValueOnce(true)
  pick()
  await vi.waitFor(() => expect(run.plotCards[1]?.synopsis).toBe('雨夜\n渡口'))
})

import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { defaultIpSettings } from '@shared/ip-monitor/settings'
import { expect, onTestFinished, test } from 'vitest'
import { effectScope } from 'vue'
import { useIpMonitor } from './use-ip-monitor'

test('a sync brings up the page that could not be opened, with its rules', async () => {
  let isDown = true
  const answer = (result: unknown) => async () =>
    isDown ? { success: false, error: '后台已退出' } : { success: true, result }
  const progress = { running: false, message: '', fetched: 0, total: 0 }
  const state = answer({ settings: defaultIpSettings(), runs: [], progress })
  installFakeBridge({ ipMonitor: { state, query: answer({}), run: answer(true) } } as never)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const say = () => ({}) as never
  const monitor = scope.run(() => useIpMonitor({ success: say, info: say, warning: say, error: say }))!

  await monitor.open()
  expect([monitor.error.value, monitor.form.value]).toEqual(['后台已退出', undefined])
  isDown = false
  await monitor.synchronize()
  expect([monitor.error.value, monitor.form.value?.excluded]).toEqual(['', '抗战、谍战、同人'])
})

import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { deferred } from '@shared/async/waits'
import { defaultIpSettings, type IpMonitorSettings } from '@shared/ip-monitor/settings'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { useIpMonitor } from './use-ip-monitor'

const idle = { running: false, message: '', fetched: 0, total: 0 }

function openMonitor() {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const say = () => ({}) as never
  return scope.run(() => useIpMonitor({ success: say, info: say, warning: say, error: say }))!
}

test('a sync brings up the page that could not be opened, with its rules', async () => {
  let isDown = true
  const answer = (result: unknown) => async () =>
    isDown ? { success: false, error: '后台已退出' } : { success: true, result }
  const state = answer({ settings: defaultIpSettings(), runs: [], progress: idle })
  installFakeBridge({ ipMonitor: { state, query: answer({}), run: answer(true) } } as never)
  const monitor = openMonitor()

  await monitor.open()
  expect([monitor.error.value, monitor.form.value]).toEqual(['后台已退出', undefined])
  isDown = false
  await monitor.synchronize()
  expect([monitor.error.value, monitor.form.value?.excluded]).toEqual(['', '抗战、谍战、同人'])
})

test('rules typed while the others are being saved stay', async () => {
  const saved = deferred<void>()
  const settings = async (rules: IpMonitorSettings) => {
    await saved.promise
    return { success: true, result: rules }
  }
  const state = async () => ({ success: true, result: { settings: defaultIpSettings(), runs: [], progress: idle } })
  installFakeBridge({ ipMonitor: { state, settings, query: async () => ({ success: true, result: {} }) } } as never)
  const monitor = openMonitor()
  await monitor.open()

  Object.assign(monitor.form.value!, { excluded: '抗战，宫斗 末世；' })
  const saving = monitor.saveRules()
  monitor.form.value!.novelReaders = 5000
  saved.resolve()
  await saving
  expect(monitor.form.value).toMatchObject({ excluded: '抗战、宫斗、末世', novelReaders: 5000 })
})

test('a page that shows the newest month goes on to the next one with the daily sync', async () => {
  const runs = [{ status: 'success', month: '2026-11' }]
  const state = async () => ({
    success: true,
    result: { settings: defaultIpSettings(), runs: [...runs], progress: idle },
  })
  const query = vi.fn(async () => ({ success: true, result: {} }))
  const host = installFakeBridge({ ipMonitor: { state, query } } as never)
  const monitor = openMonitor()
  const syncDaily = async (month: string) => {
    runs.unshift({ status: 'success', month })
    host.emit('onIpMonitorProgress', { ...idle, running: true })
    host.emit('onIpMonitorProgress', idle)
    await vi.waitFor(() => expect(monitor.state.value?.runs).toHaveLength(runs.length))
  }
  await monitor.open()
  monitor.show({ kind: 'story' })
  await syncDaily('2026-12')
  await vi.waitFor(() => expect(query).toHaveBeenLastCalledWith(expect.objectContaining({ month: '2026-12' })))
  expect(monitor.query.value).toMatchObject({ month: '2026-12', kind: 'story' })

  monitor.show({ month: '2026-11' })
  await syncDaily('2027-01')
  expect(monitor.query.value.month).toBe('2026-11')
})

test('a sync on the first of a month shows the newest report, and typed rules are there again', async () => {
  const runs = [{ status: 'success', month: '2020-01' }]
  const state = async () => ({ success: true, result: { settings: defaultIpSettings(), runs, progress: idle } })
  const query = vi.fn(async () => ({ success: true, result: {} }))
  const run = async () => ({ success: true, result: true })
  installFakeBridge({ ipMonitor: { state, query, run } } as never)
  const first = openMonitor()
  await first.open()
  await first.synchronize()
  expect(query).toHaveBeenLastCalledWith(expect.objectContaining({ month: '2020-01' }))

  first.form.value!.tierAReaders = 54_321
  await nextTick()
  const second = openMonitor()
  await second.open()
  expect(second.form.value?.tierAReaders).toBe(54_321)
})

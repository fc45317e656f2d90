import { asRecord } from '@shared/values'
import { afterEach, expect, test, vi } from 'vitest'
import { platformApi } from './api'
import { detectPlatformCapabilities } from './capabilities'

afterEach(() => vi.unstubAllGlobals())

test('without a bridge a request rejects with its name, and an event member is absent', async () => {
  await expect(platformApi.setZoomFactor(1)).rejects.toThrow(
    '网页版暂不支持此功能（setZoomFactor），请使用桌面客户端。',
  )
  await expect(platformApi.ipMonitor.run()).rejects.toMatchObject({ method: 'ipMonitor.run' })
  expect(platformApi.onFlushRequest).toBeUndefined()
})

test('members stay bound to their bridge, and probes never reach it', () => {
  const bridge = {
    toJSON: () => 'probed',
    setZoomFactor() {
      return this
    },
  }
  vi.stubGlobal('plotVane', bridge)
  const { setZoomFactor } = platformApi
  expect(setZoomFactor(1)).toBe(bridge)
  expect(Object.keys(platformApi)).toEqual(['setZoomFactor'])
  expect(asRecord(platformApi).toJSON).toBeUndefined()
})

test('an advertised flag holds over what the bridges carry', () => {
  expect(Object.values(detectPlatformCapabilities())).not.toContain(true)
  vi.stubGlobal('plotVane', { checkUpdate() {}, installUpdate() {} })
  vi.stubGlobal('vqDesktopBridge', { capabilities: { jimengLocal: false }, jimengLocal: {}, libtvCli: {} })
  expect(detectPlatformCapabilities()).toMatchObject({ autoUpdate: true, jimengLocal: false, libtvCli: true })
})

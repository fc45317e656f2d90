import {
  clearAssetImageCache,
  getAssetImageResolution,
  getCachedAssetImage,
  MAX_ASSET_IMAGE_CACHE_BYTES,
  MAX_CONCURRENT_ASSET_IMAGE_READS,
  markAssetImageLoadFailed,
  resetAssetImageFailure,
  resolveAssetImage,
} from '@renderer/store/images/asset-image-cache'
import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { PlatformApi } from '@shared/channels'
import type { AssetImageRead } from '@shared/images/types'
import { waitFor } from '@tests/waits'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createApp, defineComponent, h, KeepAlive, nextTick, ref } from 'vue'
import { useAssetImage } from './use-asset-image'

const pathOf = (name: string | number) => `assets/projects/p1/covers/${name}.png`
const A = pathOf('a')
const THUMBNAIL = { variant: 'thumbnail' } as const

function host(fields: AssetImageRead = {}, held?: Promise<void>) {
  const readAssetImage = vi.fn<PlatformApi['readAssetImage']>(async ({ path, variant }) => {
    await held
    return { success: true, url: `${variant}:${path}`, ...fields }
  })
  installFakeBridge({ readAssetImage })
  return readAssetImage
}

afterEach(() => {
  clearAssetImageCache()
  vi.useRealTimers()
})

test('a picture on a foreign server is not fetched, one on the own server is', async () => {
  const own = `${location.origin}/api/media/1`
  for (const foreign of ['https://example.invalid/a.png', '//example.invalid/a.png', 'https:/\\example.invalid/a.png'])
    expect(await resolveAssetImage(foreign)).toBe('')
  expect(await resolveAssetImage(own)).toBe(own)
})

test('views share one read per variant, and an inline image needs none', async () => {
  const read = host()
  const inline = 'data:image/png;base64,AAAA'
  const shown = [resolveAssetImage(A), resolveAssetImage(` ${A} `), resolveAssetImage(A, THUMBNAIL)]
  expect(await Promise.all(shown)).toEqual([`full:${A}`, `full:${A}`, `thumbnail:${A}`])
  expect(await resolveAssetImage(inline)).toBe(inline)
  expect(read).toHaveBeenCalledTimes(2)

  clearAssetImageCache('')
  clearAssetImageCache(A, THUMBNAIL)
  expect([getCachedAssetImage(A), getCachedAssetImage(A, THUMBNAIL)]).toEqual([`full:${A}`, ''])
})

test('a read that everybody left is dropped while it waits, and kept once it has started', async () => {
  const answers = deferred()
  const read = host({}, answers.promise)
  const view = new AbortController()
  const paths = Array.from({ length: MAX_CONCURRENT_ASSET_IMAGE_READS + 2 }, (_, index) => pathOf(index))
  const [abandoned = '', wanted = ''] = paths.slice(-2)
  const left = Promise.all(paths.map((path) => resolveAssetImage(path, { signal: AbortSignal.any([view.signal]) })))
  const staying = resolveAssetImage(wanted)
  await waitFor(() => expect(read).toHaveBeenCalledTimes(MAX_CONCURRENT_ASSET_IMAGE_READS))

  view.abort()
  expect(new Set(await left)).toEqual(new Set(['']))
  expect(getAssetImageResolution(abandoned).status).toBe('idle')
  answers.resolve()
  expect(await staying).toBe(`full:${wanted}`)
  expect(paths.filter((path) => !getCachedAssetImage(path))).toEqual([abandoned])
})

test.each([
  [undefined, 24 * 60],
  ['soon', 55],
  ['2026-01-01T00:10:00Z', 10],
])('an answer that expires at %s is kept for %i minutes', async (expiresAt, minutes) => {
  vi.useFakeTimers({ now: new Date('2026-01-01T00:00:00Z') })
  host({ expiresAt })
  await resolveAssetImage(A)
  vi.advanceTimersByTime(minutes * 60_000 - 1)
  expect(getAssetImageResolution(A).status).toBe('ready')
  vi.advanceTimersByTime(1)
  expect(getAssetImageResolution(A).status).toBe('idle')
})

test('the image that was used longest ago makes room', async () => {
  host({ cacheBytes: MAX_ASSET_IMAGE_CACHE_BYTES / 2 })
  for (const name of ['a', 'b', 'a', 'c']) await resolveAssetImage(pathOf(name))
  expect(['a', 'b', 'c'].filter((name) => getCachedAssetImage(pathOf(name)))).toEqual(['a', 'c'])
})

test('a failure is told by its code until it is reset', async () => {
  host()
    .mockResolvedValueOnce({ success: false, errorCode: 'asset-local-missing' })
    .mockRejectedValueOnce(new Error('断开'))
  expect(await resolveAssetImage(A)).toBe('')
  expect(getAssetImageResolution(A)).toMatchObject({ errorCode: 'asset-local-missing', error: '图片资源不可用' })
  expect(await resolveAssetImage(A)).toBe('')
  expect(getAssetImageResolution(A)).toMatchObject({ errorCode: 'asset-read-failed', error: '断开' })
  await resolveAssetImage(A)
  expect(resetAssetImageFailure(A)).toBe(false)

  markAssetImageLoadFailed(A)
  expect(getAssetImageResolution(A)).toMatchObject({ errorCode: 'image-decode-failed' })
  expect(resetAssetImageFailure(A)).toBe(true)
  expect(getAssetImageResolution(A).status).toBe('idle')
})

test.each(['its kept page is opened anew', 'the connection is back'])(
  'a failed picture is read again once %s',
  async (when) => {
    const readAssetImage = vi
      .fn<PlatformApi['readAssetImage']>()
      .mockResolvedValueOnce({ success: false, error: '没有网络' })
      .mockResolvedValue({ success: true, url: 'data:image/png;base64,AAAA' })
    const { pinia } = await startStore(libraryOf(1, 1), { readAssetImage })
    const Picture = defineComponent(() => {
      const { source, error } = useAssetImage(() => A, 'full')
      return () => source.value || error.value
    })
    const isOpen = ref(true)
    const app = createApp(() => h(KeepAlive, () => h(isOpen.value ? Picture : 'hr')))
    const page = document.createElement('div')
    app.use(pinia).mount(page)
    onTestFinished(() => app.unmount())
    await waitFor(() => expect(page.textContent).toBe('没有网络'))
    if (when === 'the connection is back') window.dispatchEvent(new Event('online'))
    else {
      isOpen.value = false
      await nextTick()
      isOpen.value = true
    }
    await waitFor(() => expect(page.textContent).toBe('data:image/png;base64,AAAA'))
  },
)

test('an address that has lapsed is read anew, and a picture that cannot be shown only once', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  let count = 0
  const readAssetImage = vi.fn<PlatformApi['readAssetImage']>(async () => {
    const expiresAt = new Date(Date.now() + 1000).toISOString()
    return { success: true, url: `/api/media?ticket=${++count}`, expiresAt }
  })
  const { pinia } = await startStore(libraryOf(1, 1), { readAssetImage })
  const Picture = defineComponent(() => {
    const { source, error, markFailed } = useAssetImage(() => A, 'full')
    return () => (source.value ? h('img', { src: source.value, onError: markFailed }) : error.value)
  })
  const app = createApp(Picture)
  const page = document.createElement('div')
  app.use(pinia).mount(page)
  onTestFinished(() => app.unmount())
  const fail = () => page.querySelector('img')?.dispatchEvent(new Event('error'))
  const isShown = (address: string) => waitFor(() => expect(page.innerHTML).toContain(address))
  await isShown('ticket=1')
  vi.setSystemTime(Date.now() + 2000)
  fail()
  await isShown('ticket=2')
  fail()
  await isShown('图片内容无法显示')
  expect(readAssetImage).toHaveBeenCalledTimes(2)
})

import { expect, it, vi } from 'vitest'
import { readWebOrigin } from './web-origin'

it.each([
  ['https://web.example', 'https://web.example'],
  [' http://127.0.0.1:4100/ ', 'http://127.0.0.1:4100'],
  ['http://127.0.0.1', undefined],
  ['http://localhost:4100', undefined],
  ['http://web.example', undefined],
  ['https://web.example/app', undefined],
  ['local', undefined],
  ['', undefined],
])('takes %j for the web origin %s', (PLOTVANE_WEB_ORIGIN, origin) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(readWebOrigin({ PLOTVANE_WEB_ORIGIN })).toBe(origin)
})

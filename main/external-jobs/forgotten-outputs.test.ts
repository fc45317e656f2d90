import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { deleteForgottenOutputs } from './forgotten-outputs'

it('keeps every output that any journal knows, also a damaged one', async () => {
  const folder = temporaryDirectory()
  const outputs = join(folder, 'outputs')
  await deleteForgottenOutputs(folder, outputs)
  mkdirSync(outputs)
  for (const name of ['waits.mp4', 'damaged.mp4', 'forgotten.mp4']) writeFileSync(join(outputs, name), 'x')
  const waiting = { outputPath: join(outputs, 'waits.mp4') }
  writeFileSync(join(folder, 'desktop_upload_outbox.loopback-1.json'), JSON.stringify({ entries: [waiting] }))
  writeFileSync(join(folder, 'desktop_upload_outbox.json.corrupt.1'), '{"entries":[{"outputPath":"/x/damaged.mp4"')
  await deleteForgottenOutputs(folder, outputs)
  expect(readdirSync(outputs).toSorted()).toEqual(['damaged.mp4', 'waits.mp4'])
})

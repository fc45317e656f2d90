import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { createSpareRoom } from './spare-room'
import { temporaryDirectory } from './testing'

test('spare room is taken, given to a deletion even if that fails, and taken again', async () => {
  const folder = temporaryDirectory()
  const { keep, lendTo } = createSpareRoom(folder)
  const held = () => readdirSync(folder).length
  await keep()
  const seen = [held()]
  const deletion = async () => {
    seen.push(held())
    throw new Error('busy')
  }
  await expect(lendTo(deletion)).rejects.toThrow('busy')
  expect([...seen, held()]).toEqual([1, 0, 1])
})

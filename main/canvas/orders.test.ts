import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { findProjectDatabase } from './migration/migrate'
import { readCanvasOrders, readFilmedChapters } from './orders'

it('tells what the cards of a project are making, and which chapters have clips', async () => {
  const root = temporaryDirectory()
  const file = await findProjectDatabase(root, 'p1')
  mkdirSync(dirname(file), { recursive: true })
  const db = openDatabase(file)
  db.exec('CREATE TABLE workflows (id TEXT, content TEXT, outputs TEXT)')
  const outputs = { made: { results: [{ url: '/output/1.mp4' }] }, making: { results: [], run: { kind: 'video' } } }
  const content = JSON.stringify({ cards: [{ id: 'card', title: '退潮' }] })
  const insert = db.prepare('INSERT INTO workflows VALUES (?, ?, ?)')
  for (const [id, output] of Object.entries({ ...outputs, failed: { results: [], failure: '失败' } }))
    insert.run(id, content, JSON.stringify({ card: output }))
  insert.run('blank', content, '{}')
  db.close()
  expect(await readFilmedChapters(root, 'p1')).toEqual(['made', 'making'])
  expect(await readCanvasOrders(root, 'p1')).toMatchObject([{ chapterId: 'making', name: '视频“退潮”' }])
})

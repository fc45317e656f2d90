import { expect, it } from 'vitest'
import { modelsWith } from './store/testing'
import { planTansyReading } from './tansy-planning'

function planFor(limits: Parameters<typeof modelsWith>[1], ...chapters: { text: string; volume?: string }[]) {
  const numbered = chapters.map((chapter, at) => ({ id: `c${at}`, title: '', ...chapter }))
  return planTansyReading(numbered, modelsWith('asset-simple-1', limits).reading, 2000).map(({ spans }) =>
    spans.map(({ chapterOrder, start, end }) => `${chapterOrder}:${start}-${end}`).join(' '),
  )
}

const plan = planFor.bind(undefined, undefined)
const planForSmall = planFor.bind(undefined, { contextWindow: 32_000, maxOutputTokens: 8000 })

const short = { text: '字' }

it('keeps volumes apart, and leaves empty chapters out', () => {
  const chapters = [short, short, short, { text: '', volume: '二' }, { ...short, volume: '三' }]
  expect(plan(...chapters)).toEqual(['0:0-1 1:0-1', '2:0-1', '4:0-1'])
})

it('gives each piece of a long chapter a block of its own', () => {
  const text = `${'字'.repeat(8000)}\n${'字'.repeat(12_000)}`
  expect(plan(short, { text }, short)).toEqual(['0:0-1', '1:0-8001', '1:8001-19655', '1:19655-20001', '2:0-1'])
})

it('cuts a chapter that would fit by its length, but not with an id for each of its short lines', () => {
  expect(planForSmall({ text: '字'.repeat(4500) })).toHaveLength(1)
  expect(planForSmall({ text: '好的\n'.repeat(1500) }).length).toBeGreaterThan(1)
})

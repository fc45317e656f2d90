/*
 * Runs the three-way merge over a table of cases, then checks the two functions that make changes
 * for it. In each case `base` is what the late writer started from, `own` what that writer made of
 * it, and `now` what stands by the time of writing. Every case runs once for a writer who stands
 * and once for one who yields, and both the merged value and the contested paths are compared.
 * Field names in the records matter: a list under `tags` is merged entry by entry, one under
 * `steps` is settled whole.
 */
import type { UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { applyChange } from './apply-change'
import { narrowedChange } from './narrowed-change'
import { reportedChange } from './reported-change'
import type { LateWriter } from './types'

interface Case {
  what: string
  base: UnknownRecord
  /**
   * A field that `base` has and `own` lacks counts as deleted: `note` in the first case goes,
   * because `now` still has the old text.
   */
  own: UnknownRecord
  /**
   * A field that neither `base` nor `own` names is kept as it stands here, so a change may cover
   * part of a record.
   */
  now: UnknownRecord
  /** The result for both kinds of late writers, or for each. */
  value: UnknownRecord | Record<LateWriter, UnknownRecord>
  /**
   * Dotted paths in the order in which the merge meets them; left out, none are expected. They can
   * differ by writer, since only a lost edit counts. Take the chapter's volume and item, which go
   * together: `own` sets `v2` and an empty item, `now` only sets item `i2`. If the late writer
   * stands, just `i2` is lost, as the volume in `now` was never changed. If the writer yields,
   * both of its edits are lost.
   */
  contested?: string[] | Record<LateWriter, string[]>
}

/**
 * The `id` matches entries of a list, and it also tells whether two single records are the same
 * thing: voices `1` and `2` are never merged field by field.
 */
const entry = (id: string, text = '', more = {}) => ({ id, text, ...more })
/**
 * In its case `now` has dropped picture 1 of `a`, while `own` adds picture 3 of `a` for a segment.
 * The first goes and the second stays, so `assetKey` alone doesn't tell entries apart.
 */
const shows = (assetKey: string, imagePath: string, segmentText?: string) => ({ assetKey, imagePath, segmentText })
/**
 * Flags exactly the base look. When one side picks `b` and the other `c`, merging each flag by
 * itself would leave two looks flagged, so the case expects the flags to follow
 * `baseAppearanceId`.
 */
const looks = (base: string, ...ids: string[]) => ({
  baseAppearanceId: base,
  appearanceVariants: ids.map((id) => ({ id, isBase: id === base })),
})

const quote = (chapterTitle: string) => ({ chapterTitle, snippet: `${chapterTitle}里的话` })
/**
 * With no `generatedAt` the draft is `null`; `summary` falls back to `generatedAt`, and
 * `endingHook` repeats it. `title` and `inputFingerprint` are alike in all drafts and so are never
 * contested. In the expected paths `[1]` stands for episode number 1, not for its index, which is
 * 0.
 */
const planned = (episodeNumber: number, generatedAt?: string, summary = generatedAt) => ({
  episodeNumber,
  draft: generatedAt ? { generatedAt, summary, title: '渡口', endingHook: summary, inputFingerprint: '' } : null,
})

/**
 * Deletions are the least even part. An entry that one side deleted goes if the other only
 * renumbered it or gave it a picture. If `now` has a real edit, the entry survives the late
 * writer's deletion whoever wins, and is contested. The other way round, an entry that the late
 * writer edited and `now` deleted comes back only when that writer stands.
 */
const CASES: Case[] = [
  {
    what: 'different fields, at any depth',
    base: { name: '林晚', role: '女主', hair: { length: '长', colour: '黑' }, note: '旧' },
    own: { name: '林晚照', role: '女主', hair: { length: '短', colour: '黑' } },
    now: { name: '林晚', role: '反派', hair: { length: '长', colour: '白' }, note: '旧' },
    value: { name: '林晚照', role: '反派', hair: { length: '短', colour: '白' } },
  },
  {
    what: 'a change to some fields of a record',
    base: { summary: '旧' },
    own: { summary: '新' },
    now: { id: 'c', title: '渡口', summary: '旧' },
    value: { id: 'c', title: '渡口', summary: '新' },
  },
  {
    what: 'one field',
    base: { text: '旧', updatedAt: '1' },
    own: { text: '迟', updatedAt: '2' },
    now: { text: '先', updatedAt: '3' },
    value: { stands: { text: '迟', updatedAt: '2' }, yields: { text: '先', updatedAt: '3' } },
    contested: ['text'],
  },
  {
    what: 'two new names, each of which somebody has written with by then',
    base: { name: '林晚', formerNames: ['小满'] },
    own: { name: '林晚晴', formerNames: ['小满', '林晚'] },
    now: { name: '苏晚', formerNames: ['小满', '林晚'] },
    value: {
      stands: { name: '林晚晴', formerNames: ['小满', '林晚', '苏晚'] },
      yields: { name: '苏晚', formerNames: ['小满', '林晚', '林晚晴'] },
    },
    contested: ['name'],
  },
  {
    what: 'two new names of a prop, which has only aliases',
    base: { name: '铜铃', aliases: [] },
    own: { name: '招魂铃', aliases: ['铜铃'] },
    now: { name: '引路铃', aliases: [] },
    value: {
      stands: { name: '招魂铃', aliases: ['铜铃', '引路铃'] },
      yields: { name: '引路铃', aliases: ['铜铃', '招魂铃'] },
    },
    contested: ['name'],
  },
  {
    what: 'one field, alike',
    base: { text: '旧' },
    own: { text: '新' },
    now: { text: '新' },
    value: { text: '新' },
  },
  {
    what: 'entries by id, of which one is edited by both',
    base: { list: [entry('a'), entry('b')] },
    own: { list: [entry('a', '迟'), entry('b', '甲'), entry('c')] },
    now: { list: [entry('a', '先'), entry('x'), entry('b', '', { role: '乙' })] },
    value: {
      stands: { list: [entry('a', '迟'), entry('x'), entry('b', '甲', { role: '乙' }), entry('c')] },
      yields: { list: [entry('a', '先'), entry('x'), entry('b', '甲', { role: '乙' }), entry('c')] },
    },
    contested: ['list.a.text'],
  },
  {
    what: 'documents by key',
    base: { documents: [{ key: 'findings', content: '' }] },
    own: { documents: [{ key: 'findings', content: '线索' }] },
    now: { documents: [{ key: 'findings', content: '' }, { key: 'progress' }] },
    value: { documents: [{ key: 'findings', content: '线索' }, { key: 'progress' }] },
  },
  {
    what: 'what was deleted by one and left alone by the other, though it was renumbered or got a picture',
    base: { list: [entry('a'), entry('b', '', { sortOrder: 1, propImages: [] }), entry('c', '', { sortOrder: 2 })] },
    own: { list: [entry('b', '', { sortOrder: 0, propImages: [] }), entry('c', '新', { sortOrder: 1 })] },
    now: { list: [entry('a', '', { propImages: ['p'] }), entry('c', '', { sortOrder: 1 })] },
    value: { list: [entry('c', '新', { sortOrder: 1 })] },
  },
  {
    what: 'an entry that somebody edited before the late writer deleted it',
    base: { list: [entry('a'), entry('b')] },
    own: { list: [entry('b')] },
    now: { list: [entry('a', '先'), entry('b')] },
    value: { list: [entry('a', '先'), entry('b')] },
    contested: ['list.a'],
  },
  {
    what: 'an entry that was deleted while the late writer edited it',
    base: { list: [entry('a'), entry('b')] },
    own: { list: [entry('a', '迟'), entry('b')] },
    now: { list: [entry('b')] },
    value: { stands: { list: [entry('a', '迟'), entry('b')] }, yields: { list: [entry('b')] } },
    contested: ['list.a'],
  },
  {
    what: 'pictures by path, tags by value or label: a deleted one stays deleted',
    base: { characterImages: ['1', '2'], tags: ['冷'], looks: [{ id: 'l', tags: [{ label: '甲' }] }] },
    own: { characterImages: ['2', '3'], tags: ['冷', '快'], looks: [{ id: 'l', tags: [{ label: '乙' }] }] },
    now: {
      characterImages: ['1', '2', '4'],
      tags: ['慢'],
      looks: [{ id: 'l', tags: [{ label: '甲' }, { label: '丙' }] }],
    },
    value: {
      characterImages: ['2', '4', '3'],
      tags: ['慢', '快'],
      looks: [{ id: 'l', tags: [{ label: '乙' }, { label: '丙' }] }],
    },
  },
  {
    what: 'the cards that an episode shows',
    base: { overrides: { includedCharacterIds: ['a'], excludedPropItemIds: [] } },
    own: { overrides: { includedCharacterIds: ['a', 'b'], excludedPropItemIds: [] } },
    now: { overrides: { includedCharacterIds: ['c'], excludedPropItemIds: ['p'] } },
    value: { overrides: { includedCharacterIds: ['c', 'b'], excludedPropItemIds: ['p'] } },
  },
  {
    what: 'which picture an episode shows of each asset',
    base: { imageOverrides: [shows('a', '1')] },
    own: { imageOverrides: [shows('a', '1'), shows('b', '2'), shows('a', '3', 'segment')] },
    now: { imageOverrides: [shows('c', '4')] },
    value: { imageOverrides: [shows('c', '4'), shows('b', '2'), shows('a', '3', 'segment')] },
  },
  {
    what: 'what two readings of other chapters have found of one card',
    base: { aliases: ['甲'], chapterTitles: ['第1章'], evidence: [quote('第1章')] },
    own: { aliases: ['甲', '乙'], chapterTitles: ['第1章', '第9章'], evidence: [quote('第1章'), quote('第9章')] },
    now: { aliases: ['甲', '丙'], chapterTitles: ['第1章', '第5章'], evidence: [quote('第1章'), quote('第5章')] },
    value: {
      aliases: ['甲', '丙', '乙'],
      chapterTitles: ['第1章', '第5章', '第9章'],
      evidence: ['第1章', '第5章', '第9章'].map(quote),
    },
  },
  {
    what: 'the episodes of a board, each with one of its new drafts',
    base: { episodes: [planned(1), planned(2), planned(3, '旧')] },
    own: { episodes: [planned(1, '迟'), planned(2, '迟'), planned(3, '旧', '改')] },
    now: { episodes: [planned(1, '先', '早'), planned(2), planned(3, '旧')] },
    value: {
      stands: { episodes: [planned(1, '迟'), planned(2, '迟'), planned(3, '旧', '改')] },
      yields: { episodes: [planned(1, '先', '早'), planned(2, '迟'), planned(3, '旧', '改')] },
    },
    contested: ['generatedAt', 'summary', 'endingHook'].map((field) => `episodes.[1].draft.${field}`),
  },
  {
    what: 'any other list, as one field',
    base: { steps: ['甲'] },
    own: { steps: ['甲', '乙'] },
    now: { steps: ['甲', '丙'] },
    value: { stands: { steps: ['甲', '乙'] }, yields: { steps: ['甲', '丙'] } },
    contested: ['steps'],
  },
  {
    what: 'the order, beside a new entry',
    base: { list: [entry('a'), entry('b'), entry('c')] },
    own: { list: [entry('c'), entry('a'), entry('b')] },
    now: { list: [entry('a'), entry('x'), entry('b'), entry('c')] },
    value: { list: [entry('c'), entry('a'), entry('x'), entry('b')] },
  },
  {
    what: 'the place of one entry, by both',
    base: { list: [entry('a'), entry('b'), entry('c')] },
    own: { list: [entry('c'), entry('a'), entry('b')] },
    now: { list: [entry('a'), entry('c'), entry('b')] },
    value: {
      stands: { list: [entry('c'), entry('a'), entry('b')] },
      yields: { list: [entry('a'), entry('c'), entry('b')] },
    },
  },
  {
    what: "a chapter's volume and item",
    base: { volumeId: 'v1', outlineItemId: 'i1', title: '旧' },
    own: { volumeId: 'v2', outlineItemId: '', title: '旧' },
    now: { volumeId: 'v1', outlineItemId: 'i2', title: '新' },
    value: {
      stands: { volumeId: 'v2', outlineItemId: '', title: '新' },
      yields: { volumeId: 'v1', outlineItemId: 'i2', title: '新' },
    },
    contested: { stands: ['outlineItemId'], yields: ['volumeId', 'outlineItemId'] },
  },
  {
    what: "a style's preset and its texts",
    base: { presetId: 'ink', sharedPrompt: '水墨', propPrompt: '', references: [] },
    own: { presetId: 'clay', sharedPrompt: '黏土', propPrompt: '', references: [] },
    now: { presetId: 'ink', sharedPrompt: '水墨', propPrompt: '作者的话', references: [entry('r')] },
    value: {
      stands: { presetId: 'clay', sharedPrompt: '黏土', propPrompt: '', references: [entry('r')] },
      yields: { presetId: 'ink', sharedPrompt: '水墨', propPrompt: '作者的话', references: [entry('r')] },
    },
    contested: { stands: ['propPrompt'], yields: ['presetId', 'sharedPrompt'] },
  },
  {
    what: 'some texts of a style, whose preset the change does not name',
    base: { sharedPrompt: '水墨' },
    own: { sharedPrompt: '淡墨' },
    now: { presetId: 'clay', sharedPrompt: '黏土', propPrompt: '旧物' },
    value: {
      stands: { presetId: 'clay', sharedPrompt: '淡墨', propPrompt: '旧物' },
      yields: { presetId: 'clay', sharedPrompt: '黏土', propPrompt: '旧物' },
    },
    contested: ['sharedPrompt'],
  },
  {
    what: 'fields of the same names in a record of another kind',
    base: { name: '渡口', scene: '旧' },
    own: { name: '渡口', scene: '新' },
    now: { name: '老渡口', scene: '旧' },
    value: { name: '老渡口', scene: '新' },
  },
  {
    what: 'a base look and its flags',
    base: looks('a', 'a', 'b', 'c'),
    own: looks('b', 'a', 'b', 'c'),
    now: looks('c', 'a', 'b', 'c'),
    value: { stands: looks('b', 'a', 'b', 'c'), yields: looks('c', 'a', 'b', 'c') },
    contested: ['baseAppearanceId'],
  },
  {
    what: 'another voice in the same place, which is never mixed with the first',
    base: { voice: entry('1', '甲', { path: 'a' }) },
    own: { voice: entry('2', '乙', { path: 'b' }) },
    now: { voice: entry('1', '丙', { path: 'a' }) },
    value: { stands: { voice: entry('2', '乙', { path: 'b' }) }, yields: { voice: entry('1', '丙', { path: 'a' }) } },
    contested: ['voice'],
  },
]

test.each(CASES)('$what', ({ base, own, now, value, contested = [] }) => {
  // Both runs share the objects of the case, so a merge that wrote into its input would spoil the
  // second run.
  for (const late of ['stands', 'yields'] as const) {
    const result = applyChange(now, { base, own }, { late })
    // The pair is recognised by its `stands` key, so no record in the table may have a top-level
    // field of that name.
    expect(result.value, late).toEqual('stands' in value ? value[late] : value)
    const paths = result.contested.map(({ path }) => path.join('.'))
    expect(paths, late).toEqual('stands' in contested ? contested[late] : contested)
  }
})

test('a change that was put aside is small, and does the same later', () => {
  const base = { works: { p1: { title: '旧', list: [entry('a'), entry('b'), entry('c')] }, p2: { title: '乙' } } }
  const own = { works: { ...base.works, p1: { title: '新', list: [entry('a'), entry('c', '新'), entry('d')] } } }
  const change = narrowedChange({ base, own })
  // Work `p2` and entry `a` are alike on both sides and drop out. `b` stays in `base` alone, which
  // is what marks it as deleted; `d` stands in `own` alone and is therefore new.
  expect(change).toEqual({
    base: { works: { p1: { title: '旧', list: [entry('b'), entry('c')] } } },
    own: { works: { p1: { title: '新', list: [entry('c', '新'), entry('d')] } } },
  })
  // Nobody else has written here, so even a writer who yields gets everything through. `a` and
  // `p2`, which the narrowed change doesn't name, come from the first argument.
  expect(applyChange(base, change!, { late: 'yields' }).value).toEqual(own)
  // The clone shares no objects with `base`, so the comparison has to go by content.
  expect(narrowedChange({ base, own: structuredClone(base) })).toBeUndefined()
})

test('what a report leaves blank or out is neither a change nor a deletion', () => {
  const base = {
    name: '林晚',
    role: '女主',
    anchors: { face: '圆脸', hair: '' },
    tags: ['冷'],
    aliases: ['晚儿'],
    looks: [
      { id: 'a', text: '白袍' },
      { id: 'b', text: '' },
    ],
  }
  // `role` is left out, `name` and `face` are blank, `aliases` is empty and `looks` leaves out
  // `a`: none of these may remove anything.
  const { own } = reportedChange(base, {
    name: ' ',
    anchors: { face: '', hair: '黑发' },
    tags: ['快'],
    aliases: [],
    looks: [{ id: 'b', text: '冬装' }],
  })
  // `applyChange` takes whatever is missing from `own` for a deletion, so `own` has to repeat all
  // that the report didn't mention. Hence `冷` stays ahead of the new tag, and look `a` keeps its
  // place while `b` is filled in by id.
  expect(own).toEqual({
    ...base,
    anchors: { face: '圆脸', hair: '黑发' },
    tags: ['冷', '快'],
    looks: [base.looks[0], { id: 'b', text: '冬装' }],
  })
})

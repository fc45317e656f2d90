/*
 * Pins down how findings from a text become library records. Found people, looks, props and scenes
 * are first merged among themselves and aimed at existing records through mergeTargetId, where an
 * empty string or a NEW_ constant means a record of its own. The resulting candidate rows then go,
 * often with simulated author edits, into the writing step, whose output is checked. The library
 * passed to the merge is mostly passed to the write as well, since targets are ids in it. The
 * cases centre on two risks: joining two entities into one, and overwriting what the author wrote.
 */
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { aliasesInTags } from '@shared/characters/aliases'
import {
  formatCharacterDossier,
  fullerCharacterDescription,
  hasCompleteCharacterDossier,
} from '@shared/characters/dossier'
import { updatedCharacter } from '@shared/characters/editing'
import type { CharacterRecord } from '@shared/characters/types'
import { normalizeCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { updatedPropItem } from '@shared/props/editing'
import { normalizePropItem, normalizePropItems } from '@shared/props/normalize'
import { newSceneFamily } from '@shared/scenes/editing'
import { normalizeSceneLocation } from '@shared/scenes/normalize'
import { aChapter, aCharacter, aWorkspace } from '@shared/testing/builders'
import { aFoundAppearance, aFoundCharacter, aFoundProp, aFoundScene } from '@shared/testing/extraction'
import { FORTY_CHAPTERS, PEOPLE_OF_FORTY_CHAPTERS, peopleFound } from '@shared/testing/forty-chapters'
import { describe, expect, it } from 'vitest'
import { mergeScenePasses } from '../run/merges'
import { mergeExtractedAppearances, mergeExtractedCharacters, reassignedTo } from './character-candidates'
import { mergeCharacterDescription, withRemovedLooksUnselected, writeReviewedCharacters } from './character-writes'
import {
  describePropCandidateDestination,
  NEW_PROP_TARGET,
  PROP_CANDIDATE_TARGET_PREFIX,
  preparePropCandidates,
  summarizePropReviewWrites,
} from './prop-candidates'
import { planPropReviewWrites, propLinkFinder } from './prop-writes'
import { preserveExtractionEdits } from './rows'
import { mergeExtractedScenes, NEW_SCENE_TARGET } from './scene-candidates'
import { mergeExtractedFamilies } from './scene-families'
import { mergeSceneDescription } from './scene-writes'

describe('edits across publications', () => {
  // All rows share the key k unless told otherwise, because a row is paired with its predecessor
  // by key.
  const row = (members = {}) => ({
    key: 'k',
    selected: true,
    selectedEdited: false,
    name: '甲',
    importance: 'minor',
    confidence: 0.5,
    ...members,
  })
  // Differs from the default row in name, importance and confidence, so each expectation shows
  // which side a field came from.
  const incoming = row({ name: '乙', importance: 'supporting', confidence: 0.9 })

  // The third entry is the baseline, the row as extraction last delivered it. With a baseline, a
  // field counts as edited when the previous row differs from it: 改 against 甲 stays, while the
  // untouched confidence moves from 0.5 to 0.9. Without one, edits can't be told apart, so the old
  // name is kept, the tick follows the extraction, and the higher importance wins: minor gives way
  // to supporting, main stays.
  it.each([
    ['an untouched row follows the extraction', row(), row(), incoming],
    ['a changed field stays', row({ name: '改' }), row(), { name: '改', confidence: 0.9 }],
    [
      'an unticked row stays so',
      row({ selected: false, selectedEdited: true }),
      row({ selected: false }),
      { selected: false },
    ],
    [
      'after a restart texts stay',
      row({ selected: false }),
      undefined,
      { name: '甲', selected: true, importance: 'supporting', confidence: 0.9 },
    ],
    ['after a restart a higher rank stays', row({ importance: 'main' }), undefined, { importance: 'main' }],
  ])('%s', (_, previous, baseline, expected) => {
    // The previous row with the key gone has no incoming partner. Since toMatchObject compares
    // array lengths, this also checks that such a row is dropped.
    expect(preserveExtractionEdits([incoming], [previous, row({ key: 'gone' })], baseline && [baseline])).toMatchObject(
      [expected],
    )
  })
})

describe('what a job has identified', () => {
  // Gives each row an identity of its own, e0, e1 and so on, so two rows with one name stand for
  // two entities and are not folded together.
  const identified = <Row extends object>(...rows: Row[]) =>
    rows.map((row, at) => ({ ...row, longTextIdentityId: `e${at}` }))
  const sceneFamilies = [{ id: 'f', name: '悦来客栈' }]
  // The stored scene carries the entity id earlier, which no found row has, so the match has to
  // come from its name and family.
  const library = aWorkspace({
    characters: [aCharacter({ id: 'lin' })],
    propItems: [{ id: 'sword', name: '青霜剑' }],
    sceneFamilies,
    sceneLocations: [{ id: 'inn', name: '客栈', familyId: 'f', assetState: { sourceEntityId: 'earlier' } }],
  })
  const targetsOf = (rows: { mergeTargetId: string }[]) => rows.map(({ mergeTargetId }) => mergeTargetId)

  it.each([
    [
      'character',
      (...names: string[]) =>
        mergeExtractedCharacters(identified(...names.map((name) => aFoundCharacter(name))), library.characters),
      '林晚',
      'lin',
      '',
    ],
    [
      'prop',
      (...names: string[]) =>
        preparePropCandidates(identified(...names.map((name) => aFoundProp(name))), library.propItems),
      '青霜剑',
      'sword',
      NEW_PROP_TARGET,
    ],
    [
      'scene',
      (...names: string[]) =>
        mergeExtractedScenes(identified(...names.map((name) => aFoundScene(name, '悦来客栈'))), library),
      '客栈',
      'inn',
      NEW_SCENE_TARGET,
    ],
  ])('is aimed at the one %s of its name, unless two are called so', (_, candidates, name, id, isNew) => {
    expect(targetsOf(candidates(name))).toEqual([id])
    // Two identified entities share the name, so either could be the stored one. Both get the
    // new-record target instead of the first one taking the record.
    expect(targetsOf(candidates(name, name))).toEqual([isNew, isNew])
  })
})

it('knows somebody by an alias and by a former name, unless the text has both names for two', () => {
  // 周伯 is deliberately ambiguous: a former name of su and a current alias of zhou. The name of lin
  // has a parenthesised note, which must not prevent a match on 林晚.
  const characters = [
    aCharacter({ id: 'su', name: '苏晚晴', formerNames: ['苏棠', '周伯'] }),
    aCharacter({ id: 'zhou', name: '老周', tags: [{ label: '别名：周伯' }] }),
    aCharacter({ id: 'lin', name: '林晚（女主）' }),
  ]
  const targetsOf = (...names: string[]) => {
    const found = names.map((name, at) => ({ ...aFoundCharacter(name), longTextIdentityId: `e${at}` }))
    return Object.fromEntries(mergeExtractedCharacters(found, characters).map((row) => [row.name, row.mergeTargetId]))
  }
  // Alone, 周伯 goes to zhou, so a current alias outranks a former name. Once 老周 appears as a
  // separate identity, he takes that record, and 周伯 must be somebody else.
  expect([targetsOf('周伯'), targetsOf('周伯', '老周')]).toEqual([{ 周伯: 'zhou' }, { 周伯: '', 老周: 'zhou' }])
  expect(targetsOf('林晚', '苏棠')).toEqual({ 林晚: 'lin', 苏棠: 'su' })
})

it('knows somebody who has got a new name by the one in the book, unless that may be another', () => {
  const known = [aCharacter({ id: 'qiao', name: '乔峰' }), aCharacter({ id: 'duan', name: '段誉' })]
  // Confidence is set to 0.5, at which an unknown person is left unticked, so a tick below is owed
  // to the match with a known record.
  const rowsOf = (...found: [name: string, ...aliases: string[]][]) =>
    mergeExtractedCharacters(
      found.map(([name, ...aliases], at) => ({
        ...aFoundCharacter(name, { aliases, confidence: 0.5 }),
        longTextIdentityId: `e${at}`,
      })),
      known,
    )
  const targetsOf = (...found: [string, ...string[]][]) =>
    Object.fromEntries(rowsOf(...found).map((row) => [row.name, row.mergeTargetId]))
  expect(rowsOf(['萧峰', '乔峰'])).toMatchObject([{ mergeTargetId: 'qiao', selected: true }])
  // Somebody in the text bears the name 乔峰 himself, so he takes the record and the alias of 阿朱
  // counts for nothing.
  expect(targetsOf(['阿朱', '乔峰'], ['乔峰'])).toEqual({ 阿朱: '', 乔峰: 'qiao' })
  // Two people claim the same alias and nobody bears it as a name, so neither gets the record.
  expect(targetsOf(['阿朱', '乔峰'], ['萧峰', '乔峰'])).toEqual({ 阿朱: '', 萧峰: '' })
  // Two identities are named 乔峰, so the record goes to neither. Object.fromEntries folds them into
  // one entry, which is why two keys come out of three rows.
  expect(targetsOf(['乔峰'], ['乔峰'], ['阿朱', '乔峰'])).toEqual({ 乔峰: '', 阿朱: '' })
  // The aliases lead to two different records, and choosing either would be a guess.
  expect(targetsOf(['慕容复', '乔峰', '段誉'])).toEqual({ 慕容复: '' })
})

it('brings back no alias and no tag that the author has taken away, unless he gives it again', () => {
  const tags = ['别名：小晚', '记者', '左撇子'].map((label) => ({ label }))
  const wronged = aCharacter({ id: 'lin', tags })
  // Keeps just 左撇子. Going through updatedCharacter matters: the removal has to be remembered on
  // the record, or the next extraction would bring the dropped tags back.
  const corrected = updatedCharacter(wronged, { tags: tags.slice(2) })
  const found = aFoundCharacter('林晚', { aliases: ['小晚', '晚晚'], tags: ['记者', '冷静'] })
  // Runs one whole round, merge then write, and returns the labels of the stored tags. Ticking
  // every row keeps the result independent of the confidence rules, and target plays the author
  // choosing a record by hand.
  const read = (lin: CharacterRecord, person = found, target?: string) => {
    const candidates = mergeExtractedCharacters([person], [lin]).map((row) => ({
      ...row,
      selected: true,
      ...(target && { mergeTargetId: target }),
    }))
    const draft = { projectId: 'p1', runId: 'r', processedChapters: [], candidates, appearances: [] }
    const [character] = writeReviewedCharacters(draft, { characters: [lin], chapters: [] }).characters
    return character?.tags.map(({ label }) => label)
  }
  // The removed 小晚 and 记者 stay away, while 冷静 and 晚晚, which the author has not rejected, are
  // added.
  expect(read(corrected)).toEqual(['左撇子', '冷静', '别名：晚晚'])
  // Putting the tags back through the same edit function cancels the remembered removal.
  expect(read(updatedCharacter(corrected, { tags }))).toContain('别名：小晚')
  // Aiming a person found as 小晚 at this record is itself a decision by the author, so the name
  // returns as an alias despite the earlier removal.
  expect(read(corrected, aFoundCharacter('小晚'), 'lin')).toEqual(['左撇子', '别名：小晚'])

  // Props follow the same rule: after the author clears both lists, finding the same alias and tag
  // again must leave them empty.
  const key = normalizePropItem({ id: 'key', name: '黄铜钥匙', aliases: ['船舱钥匙'], tags: ['信物'] }, 0)
  const propItems = [updatedPropItem(key, { aliases: [], tags: [] })]
  const [row] = preparePropCandidates([aFoundProp('黄铜钥匙', { aliases: ['船舱钥匙'], tags: ['信物'] })], propItems)
  const writes = planPropReviewWrites([{ ...row!, selected: true }], aWorkspace({ propItems }))
  expect(writes).toMatchObject([{ targetId: 'key', fields: { aliases: [], tags: [] } }])
})

it('tells where somebody is first seen, whichever chapter was read last, unless the author says otherwise', () => {
  const chapters = ['第12章', '第30章'].map((title) => ({ id: title, title }))
  // Takes the stored first chapter, the found one, and the chapters the record already lists. By
  // default the record lists just its first chapter.
  function firstSeen(held: string, found: string, known = [held]) {
    const lin = aCharacter({ id: 'lin', firstSeenTitle: held, chapterTitles: known })
    const seen = { firstSeenTitle: found, chapterTitles: [found] }
    const candidates = mergeExtractedCharacters([aFoundCharacter(lin.name, seen)], [lin])
    const draft = { projectId: 'p1', runId: 'r', processedChapters: [], candidates, appearances: [] }
    return writeReviewedCharacters(draft, { characters: [lin], chapters }).characters[0]?.firstSeenTitle
  }
  expect([firstSeen('第30章', '第12章'), firstSeen('第12章', '第30章')]).toEqual(['第12章', '第12章'])
  // The record already lists 第12章 yet names 第30章 as the first. Its own chapters contradict that
  // title, so it is taken as the author's word and a further finding does not move it.
  expect(firstSeen('第30章', '第12章', ['第12章', '第30章'])).toBe('第30章')
})

it('tells the age of the latest chapter, whichever was read last', () => {
  const chapters = ['第1章', '第120章'].map((title) => ({ id: title, title }))
  // The chapter title inside the evidence is what places an age in the story; the description
  // alone has no order.
  const aged = (ageDescription: string, chapterTitle: string) => ({
    ageProfile: normalizeCharacterAgeProfile({
      ...{ ageDescription, basis: 'explicit' },
      evidence: [{ chapterTitle, snippet: `她${ageDescription}了。` }],
    }),
  })
  function ageAfter(held: object, found: object): unknown {
    const lin = aCharacter({ id: 'lin', ...held })
    const candidates = mergeExtractedCharacters([aFoundCharacter(lin.name, found)], [lin])
    const draft = { projectId: 'p1', runId: 'r', processedChapters: [], candidates, appearances: [] }
    return writeReviewedCharacters(draft, { characters: [lin], chapters }).characters[0]?.ageProfile.ageDescription
  }
  const [child, woman] = [aged('九岁', '第1章'), aged('二十四岁', '第120章')]
  expect([ageAfter(child, woman), ageAfter(woman, child)]).toEqual(['二十四岁', '二十四岁'])
  // Both ages come from the same chapter, so neither is later, and the stored one stays.
  expect(ageAfter(woman, aged('九岁', '第120章'))).toBe('二十四岁')
  // The stored evidence names a title that matches no chapter in the list, so its age can't be
  // placed and gives way to one that can.
  expect(ageAfter(aged('九岁', '第1章，还没有改名'), woman)).toBe('二十四岁')
  // With isAuthors set, the stored age stands even against a later chapter.
  expect(ageAfter({ ageProfile: { ...child.ageProfile, isAuthors: true } }, woman)).toBe('九岁')
})

it('takes a form of address for nobody but him whose name it is in the text and in the book', () => {
  const known = [
    aCharacter({ id: 'master', name: '师父' }),
    aCharacter({ id: 'duan', name: '段誉', tags: [{ label: '别名：二弟' }] }),
  ]
  // Both are forms of address that many people may use. 师父 is merely an alias in the text, and 二弟
  // merely an alias in the library, so neither is enough for a match.
  const found = [aFoundCharacter('刘木匠', { aliases: ['师父'] }), aFoundCharacter('二弟')]
  const targetsOf = (...people: typeof found) =>
    mergeExtractedCharacters(people, known).map(({ name, mergeTargetId }) => [name, mergeTargetId])
  expect(targetsOf(...found)).toEqual([
    ['刘木匠', ''],
    ['二弟', ''],
  ])
  // Here the form of address is the person's name on both sides, which is enough.
  expect(targetsOf(aFoundCharacter('师父'))).toEqual([['师父', 'master']])
  // One school has one 大师兄, whom the review proposes without choosing him.
  const lu = aCharacter({ id: 'lu', name: '陆沉舟', tags: [{ label: '别名：大师兄' }] })
  // Unlike 二弟, this alias is aimed at the record, but the row stays unticked so that the author
  // has to confirm it.
  expect(mergeExtractedCharacters([aFoundCharacter('大师兄')], [lu])).toMatchObject([
    { mergeTargetId: 'lu', selected: false },
  ])
})

it('puts further scenes into the one family of their name, unless the text has two', () => {
  const families = [newSceneFamily({ name: '张家' }, 'zhang', 0)]
  // Each scene gets a separate family identity. Two ids therefore mean two families that are both
  // called 张家, not two rooms of one house.
  const found = (...ids: string[]) =>
    ids.map((id) => ({
      ...aFoundScene(`书房${id}`, '张家'),
      longTextIdentityId: id,
      longTextFamilyIdentityId: `family ${id}`,
    }))
  const targetsOf = (...ids: string[]) => {
    const scenes = mergeExtractedScenes(found(...ids), { sceneFamilies: families, sceneLocations: [] })
    return mergeExtractedFamilies([], scenes, families).map(({ familyId }) => familyId)
  }
  // With a single family in the text, its scene joins zhang. With two, nothing tells which is the
  // stored one, so both keep an empty id.
  expect([targetsOf('a'), targetsOf('a', 'b')]).toEqual([['zhang'], ['', '']])
})

it('leaves out a known family with the only scene that was found there, once its author has deleted that', () => {
  const families = [newSceneFamily({ name: '张家' }, 'zhang', 0)]
  const [scene] = mergeExtractedScenes([aFoundScene('书房', '张家')], { sceneFamilies: families, sceneLocations: [] })
  // The same scene twice, the second time as it looks after the author has deleted its record.
  // Each is passed on its own below, so it is the family's only scene.
  const rows = [scene!, { ...scene!, selected: false, wasDeleted: true }]
  const isSelected = (row: typeof scene) => mergeExtractedFamilies([], [row!], families)[0]?.selected
  expect(rows.map(isSelected)).toEqual([true, false])
})

it('keeps the scenes of one name in two families apart', () => {
  // Four findings, of which one repeats 龙门客栈 and one has the bare word 客栈 as its family. Neither
  // of these may end up as a row of its own, so two remain.
  const found = ['龙门客栈', '悦来客栈', '客栈', '龙门客栈'].map((family) => aFoundScene('客栈', family))
  const merged = mergeExtractedScenes(mergeScenePasses(found), { sceneFamilies: [], sceneLocations: [] })
  expect(merged.map(({ familyName }) => familyName).sort()).toEqual(['悦来客栈', '龙门客栈'])
  // Both rows are called 客栈, so the key has to take in more than the scene name.
  expect(new Set(merged.map(({ key }) => key)).size).toBe(2)
})

// Places are written as name@family. Where the expected list is undefined, the default makes it
// equal to the input, meaning nothing may be merged: 湖心亭 in two houses is two places, whereas 听雨轩
// under two names of one house is one.
it.each([
  [
    'a hall with and without its house',
    ['林家老宅正厅', '正厅@林家老宅', '林家老宅正厅@林家老宅'],
    ['林家老宅正厅@林家老宅'],
  ],
  ['a pavilion whose house has two names', ['听雨轩@沈府', '听雨轩@永宁侯府', '沈府听雨轩'], ['听雨轩@沈府']],
  ['rooms that every house has', ['湖心亭@沈府', '湖心亭@陆府', '花园@沈府', '花园@陆府'], undefined],
])('finds in one reading %s', (_, found, expected = found) => {
  // A place without @ splits into one part, so the family argument is undefined at run time
  // despite the cast.
  const scenes = found.map((place) => aFoundScene(...(place.split('@') as [string, string])))
  const library = { sceneFamilies: [], sceneLocations: [] }
  const merged = mergeExtractedScenes(scenes, library)
  expect(merged.map(({ name, familyName }) => `${name}@${familyName}`).sort()).toEqual(expected.toSorted())
  // The merge between passes has to reach the same number of places as the merge against the
  // library.
  expect(mergeScenePasses(scenes)).toHaveLength(expected.length)
})

it('keeps the fullest description of a place, and the words of one that is stored', () => {
  const described = (description: string) => ({ ...aFoundScene('栈桥', '渡口'), description })
  const full = '三丈长的松木栈桥，桥面朽了两块。'
  // The first text is once the stock placeholder and once a real but short sentence. The full text
  // stands in the middle, so neither the first nor the last description may win by position.
  for (const first of ['从正文中提取的场景候选。', '河边的木栈桥。']) {
    const found = [first, full, '桥。'].map(described)
    expect(mergeExtractedScenes(found, { sceneFamilies: [], sceneLocations: [] })).toMatchObject([
      { description: full },
    ])
  }
})

it('finds every person of forty chapters once, and not two in one title', () => {
  const found = FORTY_CHAPTERS.flat().map(({ name, aliases }) => aFoundCharacter(name, { aliases }))
  expect(peopleFound(mergeExtractedCharacters(found, []))).toEqual(PEOPLE_OF_FORTY_CHAPTERS)
})

it('keeps two apart who were named side by side before one posed as the other', () => {
  const chapters = ['第1章', '第2章', '第3章'].map((title) => ({ chapterTitles: [title], evidence: [] }))
  const people = chapters.flatMap((seen) => [aFoundCharacter('林晚', seen), aFoundCharacter('林曦', seen)])
  // On its own, this alias would join the two, as in the alias cases further down. Having been
  // found side by side in three chapters is what outweighs it.
  const posing = aFoundCharacter('林曦', { aliases: ['林晚'] })
  expect(mergeExtractedCharacters([...people, posing], []).map(({ name }) => name)).toEqual(['林曦', '林晚'])
})

describe('characters', () => {
  const found = (name: string, ...aliases: string[]) => aFoundCharacter(name, { aliases })

  // An alias joins two findings when it points to one person; 小姐 belongs to two and so keeps its
  // own row. When two list each other, the first name found remains. The chain runs from 林晚 over
  // 晚晚 to 阿晚, and the finding with a blank name is dropped.
  it.each([
    ['an alias of one', [found('林晚', '晚晚'), found('晚晚')], ['林晚']],
    ['an alias of two', [found('林晚', '小姐'), found('苏晴', '小姐'), found('小姐')], ['林晚', '苏晴', '小姐']],
    ['two that list each other', [found('老张', '张三'), found('张三', '老张')], ['老张']],
    ['a chain of aliases', [found('林晚', '晚晚'), found('晚晚', '阿晚'), found('阿晚'), found(' ')], ['林晚']],
  ])('merges by %s', (_, batch, names) => {
    expect(mergeExtractedCharacters(batch, []).map(({ name }) => name)).toEqual(names)
  })

  it('sums the findings of one person and aims them at her record, unless a job has identified her', () => {
    const batch = [
      aFoundCharacter('晚晚', { importance: 'main', confidence: 0, role: '邮差' }),
      aFoundCharacter('林晚', { aliases: ['晚晚'], importance: 'supporting', confidence: 0.7 }),
      { ...aFoundCharacter('林晚', { confidence: 0 }), longTextIdentityId: 'e1' },
    ]
    // The first two findings become one row with the higher importance, the higher confidence, the
    // one role given and a count of 2. The identified row is not folded in although it has the
    // same name, and its confidence of 0 comes out as 0.6.
    expect(mergeExtractedCharacters(batch, [aCharacter({ id: 'lin' })])).toMatchObject([
      {
        mergeTargetId: 'lin',
        importance: 'main',
        appearanceCount: 2,
        confidence: 0.7,
        role: '邮差',
        aliases: ['林晚'],
      },
      { key: 'entity:e1', mergeTargetId: '', confidence: 0.6, selected: false },
    ])
  })

  it('ticks what a job has read about a known person, however little that is', () => {
    // Both people get the same low confidence, so the difference in ticks comes from one of them
    // being known.
    const passing = (name: string) => ({ ...aFoundCharacter(name, { confidence: 0.5 }), longTextIdentityId: name })
    const rows = mergeExtractedCharacters([passing('林晚'), passing('路人')], [aCharacter({ id: 'lin' })])
    expect(rows.map(({ name, selected }) => [name, selected])).toEqual([
      ['林晚', true],
      ['路人', false],
    ])
  })

  it('keeps looks of different kinds apart, and of one look the longer texts', () => {
    // The first two are one look, each with one field cut to 短, so the longer text has to be
    // picked per field and not per row. Their equal evidence collapses to one entry. The third
    // differs in kind and stays separate, unticked at confidence 0.5.
    const looks = [{ stableTraits: '短' }, { generationPrompt: '短' }, { kind: 'disguise', confidence: 0.5 }] as const
    expect(mergeExtractedAppearances(looks.map((look) => aFoundAppearance('林晚', '夜行衣', look)))).toMatchObject([
      { stableTraits: '身形清瘦', generationPrompt: '清瘦，身着夜行衣', evidence: [{}] },
      { kind: 'disguise', selected: false },
    ])
  })

  it('takes as the source of a look the chapter that holds the passage, of several with one title', () => {
    const snippets = ['她换上墨绿制服。', '书里没有的话。']
    const evidence = snippets.map((snippet) => ({ chapterTitle: '第一章', snippet }))
    const draft = {
      ...{ projectId: 'p1', runId: 'r', processedChapters: [] },
      candidates: mergeExtractedCharacters([found('林晚')], []),
      appearances: mergeExtractedAppearances([aFoundAppearance('林晚', '制服', { evidence })]),
    }
    // All three chapters share a title, so the title can't decide. The passage is in the second,
    // broken by a newline, which the search has to ignore. The other snippet occurs nowhere and
    // must not add a chapter.
    const texts = ['潮水退了。', '天亮时，她换上\n墨绿制服。', '船走了。']
    const chapters = texts.map((text, at) => ({ id: `c${at}`, title: '第一章', text }))
    const [lin] = writeReviewedCharacters(draft, { characters: [], chapters }).characters
    expect(lin?.appearanceVariants.at(-1)?.sourceChapterIds).toEqual(['c1'])
  })

  it('gives a look to whom the author names, and to a known person who was not chosen herself', () => {
    const characters = [aCharacter({ id: 'lin' }), aCharacter({ id: 'wan', name: '林婉' })]
    const people = [
      { ...aFoundCharacter('林晚', { aliases: ['林婉'] }), longTextIdentityId: 'e1' },
      { ...aFoundCharacter('林婉'), longTextIdentityId: 'e2' },
    ]
    // All three looks name 林晚 as their character, but 男装 carries the identity of 林婉. The identity
    // is what decides.
    const looks = [
      ['嫁衣', 'e1'],
      ['夜行衣', 'e1'],
      ['男装', 'e2'],
    ].map(([name = '', longTextIdentityId]) => ({ ...aFoundAppearance('林晚', name), longTextIdentityId }))
    const candidates = mergeExtractedCharacters(people, characters)
    // Reads appearances, which is declared further down, so it may be called only after that line
    // has run.
    function written(...changed: Partial<(typeof appearances)[number]>[]) {
      const draft = {
        ...{ projectId: 'p1', runId: 'r', processedChapters: [] },
        candidates: candidates.map((row) => ({ ...row, selected: row.name === '林晚' })),
        appearances: appearances.map((row) => ({ ...row, ...changed.find(({ name }) => name === row.name) })),
      }
      // The first variant is there without any look having been found, so it is skipped.
      return writeReviewedCharacters(draft, { characters, chapters: [] }).characters.map(({ appearanceVariants }) =>
        appearanceVariants.slice(1).map(({ name }) => name),
      )
    }
    const appearances = mergeExtractedAppearances(looks)
    // 林婉 is not ticked, yet she is in the library, so she still receives the look the author moved
    // to her and the one that is hers by identity.
    expect(written({ name: '嫁衣', ...reassignedTo('林婉') })).toEqual([['夜行衣'], ['嫁衣', '男装']])
    // Nobody is called 林碗, so writing stops with an error naming the look and the character
    // instead of losing the look.
    expect(() => written({ name: '嫁衣', ...reassignedTo('林碗') })).toThrow('“嫁衣”的所属角色“林碗”')
  })

  it('selects no look that the author has taken from its character, or renamed', () => {
    const names = ['嫁衣', '夜行衣', '男装']
    const looks = mergeExtractedAppearances(names.map((name) => aFoundAppearance('林晚', name)))
    const candidates = mergeExtractedCharacters([found('林晚')], [])
    const draft = { projectId: 'p1', runId: 'r', processedChapters: [], candidates, appearances: looks }
    const [lin] = writeReviewedCharacters(draft, { characters: [], chapters: [] }).characters
    const appearanceVariants = lin!.appearanceVariants
      .filter(({ name }) => name !== '嫁衣')
      .map((look) => (look.name === '男装' ? { ...look, name: '书生打扮' } : look))
    // The second, unrelated edit checks that the memory of removed looks survives a later update.
    const characters = [updatedCharacter(updatedCharacter(lin!, { appearanceVariants }), { role: '医生' })]
    const again = withRemovedLooksUnselected(looks, mergeExtractedCharacters([found('林晚')], characters), characters)
    // The renamed 男装 counts as taken away under its old name; otherwise it would be offered again
    // beside 书生打扮.
    expect(again.filter(({ selected }) => selected).map(({ name }) => name)).toEqual(['夜行衣'])
  })

  it('joins two dossiers section by section', () => {
    const [one, other] = [
      { role: '邮差', ability: '识路' },
      { role: '雾港邮差', speech: '轻' },
    ].map(formatCharacterDossier)
    // Where both have a section, the longer text wins; a section that one of them lacks comes from
    // the other.
    expect(fullerCharacterDescription(one!, other!)).toBe(
      formatCharacterDossier({ role: '雾港邮差', ability: '识路', speech: '轻' }),
    )
  })

  const written = '旧'.repeat(30)
  const long = `${'旧'.repeat(100)}【能力】暂无`
  // A pure placeholder is replaced, and one arriving from extraction adds nothing. 暂无 inside a
  // sentence, or in one section after a long text, does not make the whole a placeholder, so those
  // are kept and supplemented. Found text that the description already contains is not added
  // again.
  it.each([
    ['人物简介：待补充。', '新', '新'],
    ['父亲的下落暂无人知', '新', '父亲的下落暂无人知\n\n全文提取补充：新'],
    ['怕水。', '新', '怕水。\n\n全文提取补充：新'],
    [written, '旧旧', written],
    [written, '从正文中提取的角色候选。', written],
    [long, '新', `${long}\n\n全文提取补充：新`],
  ])('merges into the description %#', (description, found, expected) => {
    expect(mergeCharacterDescription({ description }, { description: found })).toBe(expected)
  })

  it('adds one supplement to a description and completes a dossier, and anything more only when asked', () => {
    const dossier = (role: string, speech = '') => formatCharacterDossier({ role, appearance: '瘦', speech })
    const merge = (description: string, found: string, isSupplement?: boolean) =>
      mergeCharacterDescription({ description }, { description: found, isSupplement })
    const once = merge('怕水。', '邮差')
    // One supplement is the limit for automatic merging, so repeated extraction can't make the
    // text grow without end. An explicit request gets past it.
    expect([merge(once, '渡口邮差'), merge(once, '渡口邮差', true)]).toEqual([
      once,
      `${once}\n\n全文提取补充：渡口邮差`,
    ])

    // The empty speech section is filled, while the filled role keeps 邮差 against 记者.
    expect(merge(dossier('邮差'), dossier('记者', '短句'))).toBe(dossier('邮差', '短句'))
    // Plain text has no sections, so it goes into the empty role section.
    expect(merge(dossier(''), '邮差，怕水。')).toBe(dossier('邮差，怕水。'))
    const asked = merge(dossier('邮差'), dossier('记者', '短句'), true)
    // The dossier has to remain complete after the conflicting role is appended as a supplement.
    expect([hasCompleteCharacterDossier(asked), asked.includes('全文提取补充：身份：记者')]).toEqual([true, true])
    // Asking for the same supplement twice changes nothing.
    expect(merge(asked, dossier('记者', '短句'), true)).toBe(asked)
  })

  // The placeholder is replaced and the short text gets a supplement, but the text of thirty
  // characters stays as it is, although 新 does not occur in it.
  it.each([
    ['补充这个场景的空间特征、叙事功能和常驻冲突。', '新'],
    ['老渡口，木栈桥。', '老渡口，木栈桥。\n\n全文提取补充：新'],
    [written, written],
  ])('merges into a place described as %s', (description, expected) => {
    expect(mergeSceneDescription({ description }, { description: '新' })).toBe(expected)
  })

  // With seven tags held, the form tag and 新 still fit and 又 does not. With ten held, the form tag
  // is added all the same, and no held tag is dropped, not even the pair differing in case. A form
  // already held, human, keeps out the found animal.
  it.each([
    ['甲 乙 丙 丁 戊 己 庚', ' 角色形态:animal 新'],
    ['甲 乙 丙 丁 戊 己 庚 辛 Boss boss', ' 角色形态:animal'],
    ['甲 乙 角色形态:human', ' 新 又'],
  ])('keeps all of the tags %s, and adds found ones while there is room', (held, added) => {
    const characters = [aCharacter({ tags: held.split(' ').map((label) => ({ label })) })]
    const candidates = mergeExtractedCharacters(
      [aFoundCharacter('林晚', { tags: ['甲', '新', '又', '角色形态:animal'] })],
      characters,
    )
    const draft = { projectId: 'p1', candidates, appearances: [], processedChapters: [] }
    const [written] = writeReviewedCharacters(draft, { characters, chapters: [] }).characters
    expect(written?.tags.map(({ label }) => label).join(' ')).toBe(held + added)
  })

  it('keeps every name of a person, however many tags there are', () => {
    const names = [...'一二三四五六七八九'].map((number) => `萧${number}`)
    const tags = [...'甲乙丙丁戊己庚辛壬']
    const draftOf = (name: string, aliases: string[], characters: CharacterRecord[]) => ({
      ...{ projectId: 'p1', appearances: [], processedChapters: [] },
      candidates: mergeExtractedCharacters([aFoundCharacter(name, { aliases, tags })], characters),
    })
    const first = writeReviewedCharacters(draftOf('乔峰', names, []), { characters: [], chapters: [] }).characters
    const second = writeReviewedCharacters(draftOf('萧峰', ['乔峰'], first), {
      characters: first,
      chapters: [],
    }).characters
    expect(second.map((person) => [person.name, aliasesInTags(person.tags)])).toEqual([['乔峰', [...names, '萧峰']]])
    // 9 tags, 9 names and 萧峰 make 19: aliases are stored as tags, but the limit on found tags must
    // not cut them off.
    expect(second[0]?.tags).toHaveLength(tags.length + names.length + 1)
  })

  it('keeps the names of the text for whom the author renames or merges, but not those of somebody else', () => {
    const full = [...'甲乙丙丁戊己庚辛'].map((label) => ({ label }))
    const characters = [aCharacter({ id: 'zhou', name: '老周', tags: full }), aCharacter({ id: 'li', name: '小李' })]
    const found = ['周伯', '林婉', '小李'].map((name) => aFoundCharacter(name))
    // Three decisions by the author: merging 周伯 into 老周, renaming a new person, and declaring that
    // the found 小李 is not the stored one.
    const edits = new Map([
      ['周伯', { mergeTargetId: 'zhou' }],
      ['林婉', { name: '林晚秋' }],
      ['小李', { name: '李二', mergeTargetId: '' }],
    ])
    const review = mergeExtractedCharacters(found, characters)
    const candidates = review.map((row) => ({ ...row, ...edits.get(row.name), extractionAssetId: row.key }))
    const draft = { projectId: 'p1', candidates, appearances: [], processedChapters: [] }
    const once = writeReviewedCharacters(draft, { characters, chapters: [] }).characters
    // Writes the same draft again, onto its own result. The rows carry the same extractionAssetId,
    // so four people have to remain, without doubles.
    const again = writeReviewedCharacters(draft, { characters: once, chapters: [] }).characters
    // 老周 goes from 8 tags to 9 because his alias is kept although the list is full. 李二 does not
    // get 小李 as an alias, since that is the name of another record.
    expect(again.map(({ name, tags }) => [name, aliasesInTags(tags), tags.length])).toEqual([
      ['林晚秋', ['林婉'], 1],
      ['李二', [], 1],
      ['老周', ['周伯'], 9],
      ['小李', [], 0],
    ])
    // On the next extraction the kept names lead back to the right records. The second target is
    // the id of 林晚秋, which is still the name she was found under.
    expect(mergeExtractedCharacters(found, again).map(({ mergeTargetId }) => mergeTargetId)).toEqual([
      'zhou',
      '林婉',
      'li',
    ])
  })

  // A stored sample without a description leaves room for the found description, but the sample
  // itself stays. A stored description is not replaced.
  it.each([
    [{ sampleText: '雾要来了。' }, '低沉'],
    [{ description: '清亮' }, '清亮'],
  ])('takes in a found voice unless the author has described one (%#)', (held, description) => {
    const characters = [aCharacter({ defaultVoiceProfile: normalizeCharacterVoiceProfile(held) })]
    const voiceProfile = normalizeCharacterVoiceProfile({ description: '低沉', sampleText: '谁？' })
    const candidates = mergeExtractedCharacters([aFoundCharacter('林晚', { voiceProfile })], characters)
    const draft = { projectId: 'p1', candidates, appearances: [], processedChapters: [] }
    const [written] = writeReviewedCharacters(draft, { characters, chapters: [] }).characters
    expect(written?.defaultVoiceProfile).toMatchObject({ ...held, description })
  })
})

describe('props', () => {
  const propItems = normalizePropItems([
    { id: 'sword', name: '青霜剑', storyFunction: '信物' },
    { id: 'jade', name: '玉佩' },
  ])
  const workspace = aWorkspace({ propItems, characters: [aCharacter({ id: 'lin', tags: [{ label: '别名：小晚' }] })] })
  const into = (key: string) => PROP_CANDIDATE_TARGET_PREFIX + key
  // Each row gets the identity k0, k1 and so on by position, which is how into() can point one
  // candidate at another. A row without a target keeps the proposed one, and rows are ticked
  // unless the tuple says false.
  const reviewed = (...rows: [name: string, target?: string, selected?: boolean][]) =>
    preparePropCandidates(
      rows.map(([name], index) => aFoundProp(name, { identityId: `k${index}`, holderName: '林晚' })),
      propItems,
    ).map((row, index) => ({
      ...row,
      mergeTargetId: rows[index]?.[1] ?? row.mergeTargetId,
      selected: rows[index]?.[2] ?? true,
    }))

  it('aims only a specific name at its namesake, and points out doubles', () => {
    const rows = reviewed(['青霜剑'], ['玉佩'], ['铜镜'], ['铜镜'], ['海图'])
    expect(rows.map((row) => describePropCandidateDestination(row, rows, propItems))).toEqual([
      '合并已有道具：青霜剑',
      ...Array(3).fill('身份待核，当前按新建保存'),
      '新建道具',
    ])
    // 玉佩 is too common a word to be matched with its namesake, so it becomes a new prop, numbered
    // because the name is taken. The second 铜镜 is numbered too and keeps the plain name as an
    // alias. The matched sword keeps its stored 信物.
    expect(planPropReviewWrites(rows, workspace)).toMatchObject([
      { targetId: 'sword', fields: { name: '青霜剑', storyFunction: '信物', characterIds: ['lin'] } },
      { targetId: '', fields: { name: '玉佩（独立2）' } },
      { fields: { name: '铜镜', aliases: [] } },
      { fields: { name: '铜镜（独立2）', aliases: ['铜镜'] } },
      { fields: { name: '海图', characterId: 'lin' } },
    ])
  })

  it('keeps the name and the state that the author has written since the text was read', () => {
    const edited = { updatedAt: '2026-03-02T00:00:00.000Z', aliases: ['鲸骨短笛'], currentState: '断成两截' }
    const propItems = normalizePropItems([{ id: 'flute', name: '人骨短笛', ...edited }])
    const [row] = preparePropCandidates([aFoundProp('鲸骨短笛', { currentState: '不知去向' })], propItems)
    // typed is the name in the row when it is written, and startedAt the time the reading began.
    // The prop was last updated on 2 March, between the two times tried below.
    const written = (typed: string, startedAt?: string) => {
      const [write] = planPropReviewWrites([{ ...row!, name: typed }], { ...workspace, propItems }, startedAt)
      return [write?.targetId, write?.fields.name, write?.fields.aliases, write?.fields.currentState]
    }
    // The prop was changed after the reading began, so the stored state is newer and stays. With a
    // later start the found state wins, and without a start time the stored one is kept. The
    // stored name holds in all three, because the typed name is just the one found.
    expect(written('鲸骨短笛', '2026-03-01T00:00:00.000Z')).toEqual(['flute', '人骨短笛', ['鲸骨短笛'], '断成两截'])
    expect(written('鲸骨短笛', '2026-03-03T00:00:00.000Z')).toEqual(['flute', '人骨短笛', ['鲸骨短笛'], '不知去向'])
    expect(written('鲸骨短笛')).toEqual(['flute', '人骨短笛', ['鲸骨短笛'], '断成两截'])
    // A name that differs from the found one was typed by the author, and so it replaces the
    // stored one.
    expect(written('骨笛')[1]).toBe('骨笛')
  })

  it('keeps the state that a later chapter tells, whichever was read last', () => {
    const chapters = ['第12章', '第30章'].map((title) => aChapter({ id: title, title }))
    const told = (currentState: string, chapterTitle: string) => ({
      ...{ currentState, chapterTitles: [chapterTitle] },
      appearances: [{ chapterTitle, snippet: '', sceneName: '', holderName: '', state: currentState, function: '' }],
    })
    // The prop is dated before the start of the reading, so the protection of recent edits does
    // not apply and the order of the chapters decides.
    function stateAfter(held: ReturnType<typeof told>, found: ReturnType<typeof told>, edited = {}) {
      const propItems = normalizePropItems([{ id: 'sword', name: '青霜剑', updatedAt: '2026-03-01', ...held }])
      const rows = preparePropCandidates([aFoundProp('青霜剑', found)], propItems).map((row) => ({ ...row, ...edited }))
      const [write] = planPropReviewWrites(rows, { ...workspace, chapters, propItems }, '2026-03-02')
      return write?.fields.currentState
    }
    const [worn, lost] = [told('挂在腰间', '第12章'), told('沉在江底', '第30章')]
    expect([stateAfter(worn, lost), stateAfter(lost, worn)]).toEqual(['沉在江底', '沉在江底'])
    // Within one chapter the found state replaces the stored one, the opposite of the rule for
    // ages.
    expect(stateAfter(lost, told('由渔民捞起', '第30章'))).toBe('由渔民捞起')
    expect(stateAfter(lost, worn, { currentState: '在我手里', stateEdited: true })).toBe('在我手里')
  })

  it('knows the holder by an alias', () => {
    const [row] = preparePropCandidates([aFoundProp('海图', { holderName: '小晚' })], [])
    expect(planPropReviewWrites([row!], workspace)).toMatchObject([{ fields: { characterId: 'lin' } }])
  })

  it('links a place to its base state, and to none of two places with one name', () => {
    const place = (id: string, name: string, familyId: string, baseSceneId = '') => {
      const assetState = baseSceneId ? { isBaseState: false, baseSceneId } : {}
      return normalizeSceneLocation({ id, name, familyId, assetState }, 0)
    }
    const sceneLocations = [place('a', '后院', '张家'), place('b', '后院', '李家'), place('inn', '客栈', '悦来')]
    const linksOf = propLinkFinder({
      sceneLocations: [...sceneLocations, place('ruin', '客栈', '悦来', 'inn')],
      characters: [],
    })
    // 后院 exists in two families, so no link is made. The two 客栈 are one place in two states, since
    // ruin names inn as its base, and the link goes to the base.
    expect(['后院', '客栈'].map((sceneName) => linksOf({ sceneName }).sceneId)).toEqual(['', 'inn'])
  })

  it('follows a chain of candidates to its end', () => {
    const rows = reviewed(['残图', into('k1')], ['旧图', into('k2')], ['海图'])
    // The chain runs k0 to k1 to k2. Just its end is a new prop; the two before it count as
    // merged.
    expect(summarizePropReviewWrites(rows, propItems)).toEqual({
      newCount: 1,
      existingCount: 0,
      mergedCandidates: 2,
      invalid: 0,
    })
    // The last candidate takes the names of the other two as aliases, and one piece of evidence
    // from each of the three.
    expect(planPropReviewWrites(rows, workspace)).toMatchObject([
      { fields: { name: '海图', aliases: ['残图', '旧图'], evidence: { length: 3 } } },
    ])
  })

  // Three dead ends: two candidates that point at each other, a target that is not ticked and so
  // would not be written, and an id that no prop has. Each one stops the plan with an error.
  it.each([
    [reviewed(['甲', into('k1')], ['乙', into('k0')]), '候选合并关系形成循环'],
    [reviewed(['甲', into('k1')], ['乙', undefined, false]), '“甲”引用的待合并候选未选择写入'],
    [reviewed(['甲', 'deleted']), '“甲”的合并目标已不存在'],
  ])('refuses targets that lead nowhere %#', (rows, text) => {
    expect(() => planPropReviewWrites(rows, workspace)).toThrow(text)
  })
})

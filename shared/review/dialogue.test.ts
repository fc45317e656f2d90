/*
 * Runs the dialogue checks on tiny scripts written inline: which spoken lines count as repeats,
 * when a new wording grows too long to speak, and which of the doctor's suggestions become cards.
 * The first tests pass plain strings to the evidence and safety functions, while the later ones
 * build an episode and a doctor's report around them. Limits are tested from outside through line
 * counts and lengths, so changing a constant in those modules can turn a row red. The tests share
 * no changing state and can run in any order.
 */
import { storedMark } from '@shared/chapters/source-mark'
import { expect, test } from 'vitest'
import { compileDialogueDoctorFindings, mergeDialogueDoctorReport } from './dialogue-cards'
import { buildShortDramaDialogueLocalEvidence } from './dialogue-evidence'
import { evaluateShortDramaReviewDialogueSafety } from './dialogue-safety'

// Most rows differ from a plain repeat in one respect. Two characters are under the minimum of
// three, and ten fillers push the first line out of the window of ten; the fillers, one character
// each, are too short to be repeats themselves.
test.each([
  ['the same words', ['夜华：你给我站住！', '夜华（怒）：你给我站住。'], ['exact']],
  ['a longer line that holds them', ['甲：你给我站住别动', '甲：你给我站住别动啊喂'], ['near']],
  ['another speaker', ['甲：你给我站住', '乙：你给我站住'], ['cross-speaker']],
  ['another scene', ['甲：你给我站住', '1-2 日 内 客厅', '甲：你给我站住'], []],
  ['two characters', ['甲：站住', '甲：站住'], []],
  ['a chorus', ['甲、乙：你给我站住', '甲、乙：你给我站住'], []],
  ['eleven lines apart', ['甲：你给我站住', ...Array(10).fill('乙：嗯'), '甲：你给我站住'], []],
])('repeated dialogue: %s', (_, lines, kinds) => {
  const { repeatCandidates } = buildShortDramaDialogueLocalEvidence(lines.join('\n'))
  expect(repeatCandidates.map(({ kind }) => kind)).toEqual(kinds)
})

// For a dialogue card the limit lies between 30 and 31. Forty characters on a filmable card pass
// until the prefix 甲： makes them a speech. The wording row stays under that limit but grows by 18,
// more than the 8 allowed for a source of 10, and an empty replacement raises no objection.
test.each([
  ['dialogue', '', 30, undefined],
  ['dialogue', '', 31, '改后仍有 31 字'],
  ['filmable', '', 40, undefined],
  ['filmable', '△门开了\n甲：', 40, '改后仍有 40 字'],
  ['wording', '甲：', 28, '从 10 字膨胀到 28 字'],
  ['dialogue', '甲：', 0, undefined],
])('a %s card after "%s" with %i new characters', (category, prefixText, length, reason) => {
  const change = { category, prefixText, sourceText: '旧'.repeat(10), replacementText: '新'.repeat(length) }
  // An undefined reason is compared as it is; otherwise a fragment is enough, so the rest of the
  // message may be reworded.
  expect(evaluateShortDramaReviewDialogueSafety(change).reason).toEqual(reason && expect.stringContaining(reason))
})

// The line has 40 characters before and after, which is over the limit but no longer than it was,
// and the card is not about dialogue.
test('a long line is not held against whoever mends a word in it', () => {
  const change = { category: 'typo', prefixText: '甲：', sourceText: '错'.repeat(40), replacementText: '对'.repeat(40) }
  expect(evaluateShortDramaReviewDialogueSafety(change).safe).toBe(true)
})

test('a suggestion becomes a card only at one certain place, and an ignored passage stays ignored', () => {
  const episode = { projectId: 'p', chapterId: 'c', sourceContentHash: storedMark('h'), artifactId: '' }
  // Compiles source and replacement pairs against one fixed text in which 甲：走 stands on the first
  // and third lines, which gives the ambiguous case something to find.
  const compile = (pairs: string[][], existing?: Parameters<typeof compileDialogueDoctorFindings>[1]) => {
    const findings = pairs.map(([sourceText = '', replacementText = '']) => ({
      title: '',
      reason: '',
      sourceText,
      replacementText,
    }))
    const report = { specialty: 'dialogue-diagnostic' as const, dimensions: [], reportMarkdown: '', findings }
    return compileDialogueDoctorFindings({ ...episode, report, sourceText: '甲：走\n乙：你等等我\n甲：走' }, existing)
  }
  // In order: a good suggestion, its repetition, a quote that occurs twice, one that is absent,
  // one without new wording and one that changes nothing.
  const { added, rejected } = compile([
    ['等等', '等'],
    ['等等', '等'],
    ['甲：走', '甲：跑'],
    ['没有', '有'],
    ['乙', ''],
    ['乙', '乙'],
  ])
  // The anchors stop at the ends of the second line, although the text goes on before and after
  // it.
  expect(added).toMatchObject([{ prefixText: '乙：你', suffixText: '我', locationHint: '正文第 2 行' }])
  expect(rejected.map(({ reason }) => reason).join()).toBe(
    'duplicate,ambiguous-source,missing-source,empty-replacement,unchanged',
  )
  // The editor marks nothing across lines.
  const exchange = '乙：你等等我\n甲：走'
  // The two-line quote occurs once, so its 甲：走 is placed on the third line, though those words
  // alone would be ambiguous.
  expect(
    compile([
      [exchange, '乙：你等等我\n甲：跑\n△ 门关上。'],
      [exchange, '甲：走'],
    ]).added,
  ).toMatchObject([
    { sourceText: '甲：走', replacementText: '甲：跑\n△ 门关上。', locationHint: '正文第 3 行' },
    { sourceText: '乙：你等等我', replacementText: '', locationHint: '正文第 2 行' },
  ])
  // The second wording differs from the ignored card's, which shows that the decision holds for
  // the passage and not for one replacement.
  const ignored = added.map((card) => ({ ...card, status: 'ignored' as const }))
  expect(compile([['等等', '别丢下']], ignored).added).toEqual([])
})

// The last row yields no card and still needs revision, because the verdict reads the doctor's own
// list and not the cards made from it.
test.each([
  ['an empty list', {}, 'pass'],
  ['a report without a list', { isUnlisted: true as const }, 'needs-revision'],
  [
    'a suggestion that has no place',
    { findings: [{ title: '', reason: '', sourceText: '无', replacementText: '有' }] },
    'needs-revision',
  ],
])('the doctor with %s', (_, more, qualityStatus) => {
  const report = {
    specialty: 'dialogue-diagnostic' as const,
    dimensions: [],
    reportMarkdown: '台词偏直。',
    findings: [],
  }
  const episode = {
    projectId: 'p',
    chapterId: 'c',
    sourceContentHash: storedMark('h'),
    artifactId: '',
    sourceText: '甲：走',
  }
  // Passing null starts a new session, the case in which the status is taken from the report.
  const { session } = mergeDialogueDoctorReport(null, { ...episode, report: { ...report, ...more } })
  expect(session).toMatchObject({ qualityStatus, findings: [] })
})

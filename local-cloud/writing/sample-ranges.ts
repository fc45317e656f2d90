// Sample reviews of a range of episodes, and a sample proposal. Each quotes the episodes in the prompt.
import { asRecord, asText, parseJson, recordList, trimmedList } from '@shared/values'
import { jsonUnder, NOT_A_MODEL, quotableLines } from './sample-cards'

/**
 * Makes sample review findings and a creative proposal from the episodes quoted in a prompt.
 * episodesOf cuts the prompt into these records, keeping the first and last quotable line of each
 * episode, and findingAcross and emotionPacket use those lines as evidence. The two describe
 * functions add what sets one kind of finding apart. The proposal works from chapter ids in
 * labelled JSON blocks instead. RANGE_SAMPLES ties each task type to a function that asJson has
 * wrapped to return a string.
 */
interface Episode {
  chapterId: string
  chapterTitle: string
  opening: string
  ending: string
}

function episodesOf(prompt: string): Episode[] {
  // The lazy match ends each block at its own end marker, so neighbouring episodes do not run
  // together. The rest of the opening marker's line is JSON with the id and title.
  return [...prompt.matchAll(/^【分集】(.+)\n([\s\S]*?)^【分集结束】$/gm)].flatMap(([, head, text = '']) => {
    const { chapterId, title } = asRecord(parseJson(head))
    const lines = quotableLines(text)
    // With a single quotable line, opening and ending are the same; with none, the episode is left
    // out.
    const [opening, ending] = [lines[0], lines.at(-1)]
    return opening && ending ? [{ chapterId: asText(chapterId), chapterTitle: asText(title), opening, ending }] : []
  })
}

/** A finding between the end of the first episode and the opening of the second. */
function findingAcross(prompt: string, describe: (first: Episode, second: Episode) => object): object[] {
  // A lone episode stands in for the second one too, so the finding then quotes its own ending and
  // opening. Without any episode there is no finding.
  const [first, second = first] = episodesOf(prompt)
  if (!first || !second) return []
  const common = {
    severity: 'warning',
    category: 'continuity',
    explanation: `【示例】${NOT_A_MODEL}它只用来试用跨集问题的处理流程。`,
    chapterIds: [first.chapterId, second.chapterId],
    evidence: [first.ending, second.opening],
    impact: '示例：观众会以为自己漏看了一集。',
  }
  // The description is spread last, so it may replace a common member such as severity.
  return [{ ...common, ...describe(first, second) }]
}

/**
 * The event is the second episode's opening and the repair is anchored at the first one's ending.
 * Both are lines taken from the prompt, not invented text.
 */
const missingCause = (first: Episode, second: Episode) => ({
  title: 'R017 示例：人物的转变缺少铺垫',
  rootCause: `示例：${first.chapterTitle}没有演出促成转变的那件事。`,
  requiresCreativeDecision: false,
  creativeDecisionReason: '',
  causalRepair: {
    eventChapterId: second.chapterId,
    eventEvidence: second.opening,
    missingLinks: ['trigger'],
    existingEvidence: [],
    repairTargets: [
      {
        chapterId: first.chapterId,
        role: 'setup',
        strategy: 'add-reaction',
        purpose: '示例：在结尾补一个反应，让下一集的行动有来由。',
        anchorText: first.ending,
        factsUsed: [],
      },
    ],
  },
})

/**
 * Takes no episodes, since its wording is fixed. It asks for a decision by the author and so
 * carries no causalRepair, unlike missingCause.
 */
const missingFact = () => ({
  title: 'R011 示例：关键物件没有来路',
  rootCause: '示例：正文从未交代这件东西从何而来。',
  requiresCreativeDecision: true,
  creativeDecisionReason: '示例：需要作者决定它是谁给的、为什么给。',
})

/**
 * Each row holds phase, intensity and reward strength, in the order in which emotionPacket
 * destructures it.
 */
const CURVE = [
  ['setup', 4, 'small'],
  ['escalation', 6, 'none'],
  ['payoff', 8, 'major'],
  ['new-pressure', 5, 'medium'],
] as const

function emotionPacket(prompt: string) {
  // The baseline is JSON on the line right under its heading, and it is handed back in the answer.
  const emotionBaseline = asRecord(parseJson(/^【本专项必须使用的题材情绪与节奏基线】\n(.+)$/m.exec(prompt)?.[1]))
  const emotionRhythmLedger = episodesOf(prompt).map(({ chapterId, chapterTitle, ending }, index) => {
    // The curve repeats after four episodes: the fifth has index 4, and 4 % 4 is 0, so it is setup
    // with intensity 4 again.
    const [phase, intensity, rewardStrength] = CURVE[index % CURVE.length] ?? CURVE[0]
    return {
      chapterId,
      chapterTitle,
      phase,
      entryState: '示例：带着上一集的难题出场',
      pressureBeat: '示例：对手加了筹码',
      choiceOrAction: '示例：主角选择正面应对',
      payoffBeat: '示例：扳回一城',
      endingState: '示例：新的难题出现',
      intensity,
      rewardKind: `示例：${trimmedList(emotionBaseline.rewardUnits)[0] ?? '信息'}`,
      rewardStrength,
      unresolvedQuestion: '示例：是谁在背后推动？',
      evidence: [ending],
    }
  })
  return { findings: [], emotionBaseline, emotionRhythmLedger }
}

function wholeRange(prompt: string) {
  const findings = [...findingAcross(prompt, missingCause), ...findingAcross(prompt, missingFact)]
  const ledgers = { timeline: [], characterStateLedger: [], relationshipLedger: [], setupAndPayoffLedger: [] }
  const verdict = { qualityStatus: 'needs-revision', summary: `【示例】${NOT_A_MODEL}`, storyContract: '示例契约' }
  return { globalReview: { ...verdict, ...ledgers, findings, dimensionScores: [] } }
}

function proposal(prompt: string) {
  const named = trimmedList(asRecord(jsonUnder(prompt, '跨集问题')).chapterIds)
  const given = recordList(jsonUnder(prompt, '相关正式正文')).map(({ chapterId }) => asText(chapterId))
  // Ids named by the problem come first, and the chapters of the supplied text serve only when it
  // names none. The limit of two matches the two rows of steps: of three ids, the first two get a
  // fact and an edit each, and a third would have no wording.
  const chapterIds = (named.length > 0 ? named : given).slice(0, 2)
  const steps = [
    ['示例：这件东西是故人临行前留下的。', '示例：让观众先看见这件东西。'],
    ['示例：对手认得这件东西。', '示例：让对手因为它而改变态度。'],
  ]
  return {
    proposal: {
      objective: '示例：给关键物件一个来路',
      rationale: `【示例】${NOT_A_MODEL}批准后会在计划的分集里生成示例修改卡。`,
      newFacts: chapterIds.map((id, step) => ({ fact: steps[step]?.[0], type: 'backstory', affectedChapterIds: [id] })),
      changedExistingFacts: [],
      risks: ['示例：后面的分集要承认这段前史。'],
      plannedEdits: chapterIds.map((chapterId, step) => ({ chapterId, purpose: steps[step]?.[1] })),
    },
  }
}

const asJson = (answer: (prompt: string) => object) => (prompt: string) => JSON.stringify(answer(prompt))
/**
 * Gives a review whose only member is findings, with the describe function choosing their kind.
 */
const packetOf = (describe: Parameters<typeof findingAcross>[1]) =>
  asJson((prompt) => ({ findings: findingAcross(prompt, describe) }))
const nothingFound = asJson(() => ({ findings: [], timeline: [`示例：${NOT_A_MODEL}`] }))

export const RANGE_SAMPLES: Record<string, (prompt: string) => string> = {
  'short-drama-review-global': asJson(wholeRange),
  'short-drama-review-cache-warmup': asJson(() => ({ ready: true })),
  'short-drama-review-story-contract': nothingFound,
  'short-drama-review-character-motivation': packetOf(missingCause),
  'short-drama-review-continuity-ledger': packetOf(missingFact),
  'short-drama-review-pattern-emotion-hook': asJson(emotionPacket),
  'short-drama-review-filmability-global': nothingFound,
  'short-drama-review-creative-proposal': asJson(proposal),
}

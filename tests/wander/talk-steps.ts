// What an author does with the edits that the assistant beside his chapter proposes.
import type { ChapterEditProposal } from '@renderer/assistant/chapter/proposals'
import { cachedFor } from '@shared/values'
import type { Random } from '../torture/random'
import { type Author, Fault, type Steps } from './author'
import { isScene } from './marks'

interface Asked {
  chapterId: string
  operation: 'append' | 'insert' | 'replace'
  /** The line that it replaces or stands behind. */
  place: string
  lines: string[]
  /** Versions of one wish share it. */
  turn: number
  replyId: string
  /** The conversation with that reply. */
  sessionId: string
  /** It changes a line of an earlier version. */
  isChange?: boolean
  isSettled?: boolean
}

const askedBy = cachedFor((_author: Author): Asked[] => [])
const isIn = (text: readonly string[] | string, { lines }: Asked) => lines.every((line) => text.includes(line))
const cardOf = ({ page }: Author, one: Asked) =>
  page
    .assistant()
    .pendingEditProposals.find(
      ({ chapterId, oldContent, newContent }) =>
        chapterId === one.chapterId && isIn(newContent, one) && !isIn(oldContent, one),
    )

/** What may still come in, also former versions. Each window has its own cards. */
function waitingIn(author: Author, chapterId: string): Asked[] {
  const hasPlace = ({ place }: Asked) => !place || author.textOf(chapterId).includes(place)
  const isWaiting = (one: Asked) => !one.isSettled && hasPlace(one) && (!author.hasOtherWindow || cardOf(author, one))
  return askedBy(author).filter((one) => one.chapterId === chapterId && isWaiting(one))
}

const newestOf = (waiting: readonly Asked[]) =>
  waiting.filter((one, at) => !waiting.slice(at + 1).some(({ turn }) => turn === one.turn))

function pickWaiting(author: Author, random: Random, among = newestOf): Asked | undefined {
  const waiting = author.chapters.flatMap(({ id }) => among(waitingIn(author, id)))
  return waiting.length ? random.pick(waiting) : undefined
}

/** What he has settled in one window he turns down in the other one, which still shows it. */
async function open(author: Author, chapterId: string): Promise<void> {
  await author.write(chapterId, author.textOf(chapterId))
  for (const one of author.hasOtherWindow ? askedBy(author) : []) {
    const card = one.isSettled && cardOf(author, one)
    if (card) author.page.assistant().dismissEditProposal(card.proposalId)
  }
}

/** By default the model is to do just what its author wishes. `again` is whose reply he has made anew. */
async function ask(
  author: Author,
  wish: Omit<Asked, 'replyId' | 'sessionId'>,
  { edit, again }: { edit?: object; again?: Asked } = {},
): Promise<Asked> {
  const { chapterId, operation, place, lines } = wish
  await open(author, chapterId)
  const content = lines.join('\n')
  author.host.model.next.edit = { operation, search: place, position: 'after', content, ...edit }
  const ai = author.page.assistant()
  if (again) await ai.loadSession(again.sessionId)
  await ai.send('写吧。', undefined, again?.replyId)
  const asked = { ...wish, replyId: '', sessionId: ai.currentSessionId }
  const card = cardOf(author, asked)
  if (!card) throw new Fault('assistant-silent', `${lines}: ${ai.messages.at(-1)?.content}`)
  asked.replyId = card.replyId
  askedBy(author).push(asked)
  return asked
}

/** What is accepted comes in whole, once and in its place, and all else stands as it did. */
async function accept(author: Author, wanted: readonly Asked[], press: () => Promise<unknown>): Promise<void> {
  const { chapterId } = wanted[0]!
  const before = author.textOf(chapterId)
  author.keep(chapterId)
  const error = await press().then(() => '', String)
  await author.save()
  const after = await author.read(chapterId)
  function check(kind: string, holds: boolean): void {
    const told = wanted.map(({ operation, place, lines }) => `${operation} ${place}: ${lines}`)
    const texts = [...before, '  was to get', ...told, '  and says', ...after, error].join('\n')
    if (!holds) throw new Fault(`assistant-${kind}`, `${author.chapter(chapterId).title} said\n${texts}`)
  }
  const own = askedBy(author).filter((one) => one.chapterId === chapterId && isIn(after, one))
  const added = own.filter((one) => !isIn(before, one))
  // What was to stand behind a line that has gone may come in or wait.
  const isAstray = ({ operation, place }: Asked) => operation === 'insert' && !before.includes(place)
  check('refuses', !error)
  check(
    'left',
    wanted.every((one) => added.includes(one)),
  )
  check(
    'unwanted',
    added.every((one) => wanted.includes(one) || isAstray(one)),
  )

  const written = added.flatMap(({ lines }) => lines)
  const rest = after.filter((line) => !written.includes(line))
  const replaced = added.flatMap(({ operation, place }) => (operation === 'replace' ? place : []))
  check('others', rest.join() === before.filter((line) => !replaced.includes(line)).join())
  const placeOf = ({ lines }: Asked) => after.indexOf(lines[0]!)
  const former = (text: string[], at: number) => text.slice(0, at).findLast((line) => rest.includes(line))
  for (const one of added) {
    const [{ lines, operation, place }, at] = [one, placeOf(one)]
    check('text', after.filter((line) => lines.includes(line)).join() === after.slice(at, at + lines.length).join())
    const isThere = former(after, at) === former(before, before.indexOf(place))
    check('place', operation === 'replace' ? isThere : at > after.indexOf(place))
    // One that he accepts after the next stands behind that.
    const earlier = own.filter((other) => other.operation === 'append' && other.turn < one.turn)
    check('order', operation !== 'append' || earlier.every((other) => placeOf(other) < at))
  }
  // He may still go back on his last choice.
  const isChosen = ({ turn }: Asked) => added.every((one) => one.turn === turn)
  const others = askedBy(author).filter((one) => isChosen(one) && !one.isSettled && !isIn(after, one))
  check('gone', author.hasOtherWindow || others.every((one) => cardOf(author, one)))
  for (const one of askedBy(author)) if (added.some(({ turn }) => turn === one.turn)) one.isSettled = true
  author.means(chapterId, after)
}

export const TALK_STEPS: Steps = {
  ask: {
    weight: 4,
    async run(author, random) {
      const { id: chapterId } = random.pick(author.chapters)
      const text = author.textOf(chapterId)
      const isAlone = (line: string) => text.indexOf(line) === text.lastIndexOf(line) && !isScene(line)
      const isFree = (line: string) => isAlone(line) && !askedBy(author).some(({ place }) => place === line)
      // Behind the last line the text goes on.
      const free = text.slice(0, -1).filter(isFree)
      const operation = free.length ? random.pick(['append', 'append', 'insert', 'replace'] as const) : 'append'
      const most = operation === 'replace' ? 1 : 3
      const lines = Array.from({ length: random.between(1, most) }, () => author.sentence(random))
      const place = operation === 'append' ? '' : random.pick(free)
      await ask(author, { chapterId, operation, place, lines, turn: ++author.serial })
    },
  },
  askAgain: {
    weight: 4,
    async run(author, random) {
      const former = pickWaiting(author, random)
      if (!former) return false
      const { lines, turn } = former
      const [at, content] = [random.between(0, lines.length - 1), author.sentence(random)]
      // He has the whole reply made anew, also a former one again, or a line of it.
      if (random.chance(0.5)) {
        // A change isn't: its question speaks of the lines that stand, which a model would quote and replace.
        const isWhole = (one: Asked) => one.turn === turn && !one.isChange
        const again = random.pick(askedBy(author).filter(isWhole))
        return ask(author, { ...former, lines: [content], isChange: false }, { again })
      }
      const edit = { operation: 'replace', search: lines[at], content }
      return ask(author, { ...former, lines: lines.with(at, content), isChange: true }, { edit })
    },
  },
  accept: {
    weight: 3,
    async run(author, random) {
      const one = pickWaiting(author, random, (waiting) => [...waiting])
      if (!one) return false
      await open(author, one.chapterId)
      const card = cardOf(author, one)
      if (!card) throw new Fault('assistant-lost', one.lines.join())
      await accept(author, [one], () => author.page.assistant().acceptEditProposal(card.proposalId))
    },
  },
  acceptAll: {
    weight: 3,
    async run(author, random) {
      const chapterId = pickWaiting(author, random)?.chapterId
      if (!chapterId) return false
      await open(author, chapterId)
      const ai = author.page.assistant()
      const isHere = (card: ChapterEditProposal) => card.chapterId === chapterId
      // For former versions alone, the page doesn't offer it.
      if (!ai.pendingEditProposals.some((card) => isHere(card) && !card.isFormer && !card.isContested)) return false
      await accept(author, newestOf(waitingIn(author, chapterId)), () => ai.acceptAllEditProposals(isHere))
    },
  },
  /** He has a text made anew, takes one version and goes back on it: another one comes into its very place. */
  chooseAgain: {
    weight: 3,
    async run(author, random) {
      if (author.hasOtherWindow) return false
      const { id: chapterId } = random.pick(author.chapters)
      const another = () => Array.from({ length: random.between(1, 3) }, () => author.sentence(random))
      const wish = { chapterId, operation: 'append', place: '', lines: another(), turn: ++author.serial } as const
      const first = await ask(author, wish)
      const versions = [first]
      while (versions.length < 2 || random.chance(0.5))
        versions.push(await ask(author, { ...wish, lines: another() }, { again: first }))
      const press = async (one: Asked) => {
        const card = cardOf(author, one)
        if (!card) throw new Fault('assistant-gone', one.lines.join())
        await author.page.assistant().acceptEditProposal(card.proposalId)
      }
      const [chosen, ...others] = random.shuffle(versions)
      await accept(author, [chosen!], () => press(chosen!))
      for (const other of others) {
        // He may undo it.
        author.keep(chapterId)
        if (random.chance(0.3)) await author.write(chapterId, [...author.textOf(chapterId), author.sentence(random)])
        if (random.chance(0.3)) await author.undo(random.between(1, 2))
        const text = author.textOf(chapterId)
        const { lines = [] } = versions.find((one) => isIn(text, one)) ?? {}
        const at = lines.length ? text.indexOf(lines[0]!) : text.length
        const meant = text.toSpliced(at, lines.length, ...other.lines)
        author.keep(chapterId)
        await press(other)
        await author.save()
        const now = await author.read(chapterId)
        if (now.join() !== meant.join())
          throw new Fault('assistant-swap', [...text, '  was to become', ...meant, '  and says', ...now].join('\n'))
        author.means(chapterId, meant)
      }
      author.keep(chapterId)
    },
  },
  turnDown: {
    weight: 1,
    async run(author, random) {
      const one = pickWaiting(author, random)
      const card = one && cardOf(author, one)
      if (!card) return false
      author.page.assistant().dismissEditProposal(card.proposalId)
      one.isSettled = true
    },
  },
  beginAnew: {
    weight: 1,
    async run(author, random) {
      const begun = author.written.filter(({ id }) => waitingIn(author, id).length === 0)
      if (!begun.length) return false
      const { id: chapterId } = random.pick(begun)
      author.keep(chapterId)
      await author.write(chapterId, [])
      const lines = [author.sentence(random)]
      const one = await ask(author, { chapterId, operation: 'append', place: '', lines, turn: ++author.serial })
      await accept(author, [one], () => author.page.assistant().acceptEditProposal(cardOf(author, one)!.proposalId))
    },
  },
}

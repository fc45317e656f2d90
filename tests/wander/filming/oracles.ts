// What was paid for stands where it belongs, or says that it is older. Nothing is paid for twice.
import { pairsOf } from '@shared/text/wording'
import { isSameValue } from '@shared/values'
import { noticesOf } from '../../../canvas/board/card-notices'
import { Fault } from '../author'
import { linesIn, sentencesIn } from '../marks'
import type { Filmer } from './filmer'

/** The lines that others stand for by now. None where the script has changed otherwise, or has too many like them. */
function rewrittenIn(filmer: Filmer, chapterId: string): string[] {
  const source = linesIn(filmer.storyboard(chapterId)?.sourceText ?? '').join('\n')
  const [former, present] = [source, filmer.textOf(chapterId).join('\n')].map((text) =>
    filmer.tells('storyboards', text).split('\n'),
  ) as [string[], string[]]
  const places = [...former.keys()].filter((at) => former[at] !== present[at])
  const isOwn = (pair: string) => source.split(pair).length === 2
  const isRewritten = (at: number) =>
    !present.includes(former[at]!) &&
    sentencesIn(present[at] ?? '').length > 0 &&
    [...pairsOf(sentencesIn(former[at]!).join(''))].filter(isOwn).length > 1
  return former.length === present.length && places.every(isRewritten) ? places.map((at) => former[at]!) : []
}

export async function checkBoards(filmer: Filmer): Promise<void> {
  for (const { id, title } of filmer.chapters) {
    if (!filmer.hasBoard(id)) continue
    const { content, outputs, follow } = await filmer.board(id)
    if (follow && !isSameValue(follow(content), content)) throw new Fault('board-again', title)
    const clips = filmer.clips.filter(({ chapterId }) => chapterId === id)
    const cards = new Map([...content.cards, ...content.removed].map((card) => [card.id, card]))
    for (const { cardId, url, prompt } of clips) {
      const card = cards.get(cardId)
      if (!card || !outputs[cardId]?.results.some((result) => result.url === url))
        throw new Fault('clip-lost', `${title} ${sentencesIn(prompt)}`)
      const isShown = content.cards.includes(card) && !card.segment?.isReplaced
      if (isShown && sentencesIn(card.prompt).join() !== sentencesIn(prompt).join())
        throw new Fault(
          'clip-elsewhere',
          `${title}: that of ${sentencesIn(prompt)} stands for ${sentencesIn(card.prompt)}`,
        )
    }
    const script = new Set(filmer.textOf(id).flatMap(sentencesIn))
    const rewritten = rewrittenIn(filmer, id)
    const clauses = rewritten.flatMap((line) => line.split(/[△：，。]/).filter(Boolean))
    for (const card of content.cards) {
      if (!card.segment || card.segment.isReplaced) continue
      const name = `${title} 视频${card.segment.video}`
      const twin = clips.find(({ cardId, prompt }) => cardId !== card.id && prompt === card.prompt)
      if (twin && !outputs[card.id]?.results.length && content.cards.some((each) => each.id === twin.cardId))
        throw new Fault('clip-again', `${name} would be paid for again`)
      const old = sentencesIn(card.prompt).filter((mark) => !script.has(mark))
      if (old.length && !['here', 'gone'].includes(card.segment.scriptChange ?? ''))
        throw new Fault(
          'order-old-line',
          `${name} orders ${old}, which the script has no more, and says ${noticesOf(card)}`,
        )
      // 当，当 of another line may be this one's.
      const hasNone = !clauses.some((clause) => filmer.tells('states', card.prompt).includes(clause))
      if (rewritten.length && hasNone && card.segment.scriptChange === 'here')
        throw new Fault('old-segment', `${name} counts as older, though only this was rewritten: ${rewritten}`)
      const field = /人物：(.*)/.exec(card.prompt)?.[1]?.split('、') ?? []
      const faces = new Set(card.segment.people)
      const missing = filmer.store.characters.find((person) => field.includes(person.name) && !faces.has(person.id))
      if (missing && card.isUntouched) throw new Fault('order-without-face', `${name} lacks ${missing.name}`)
    }
  }
}

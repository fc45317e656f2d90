import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { unlessMissing } from '@main/support/missing'
import type { OpenOrders } from '@main/support/open-orders'
import { asRecord, asText, parseJson } from '@shared/values'

interface PromptOrder {
  projectId: string
  cardId: string
  /** What is to be improved. */
  prompt: string
}

export type ImprovedPrompts = ReturnType<ReturnType<typeof createImprovedPrompts>>

/** They are paid for, so a canvas that closes before its answer has come finds it when it opens again. */
export function createImprovedPrompts({ awaiting }: Pick<OpenOrders, 'awaiting'>) {
  const underWay = new Map<string, Promise<string>>()

  return (libraryFolder: string) => {
    const fileOf = (cardId: string) => join(libraryFolder, 'improved-prompts', `${cardId}.json`)
    const keyOf = ({ cardId, prompt }: PromptOrder) => `${fileOf(cardId)}\n${prompt}`

    return {
      /** The file holds the card's last one only. */
      order(order: PromptOrder, improve: () => Promise<string>): Promise<string> {
        const { projectId, cardId, prompt } = order
        async function store(improved: string): Promise<string> {
          await writePrivateFile(fileOf(cardId), JSON.stringify({ prompt, improved }))
          return improved
        }
        const key = keyOf(order)
        const answer =
          underWay.get(key) ??
          awaiting({ projectId, name: '优化后的提示词' }, improve, { content: { cardId, prompt }, store }).finally(() =>
            underWay.delete(key),
          )
        underWay.set(key, answer)
        return answer
      },
      /** Empty when nothing came of the order. */
      async find(order: PromptOrder): Promise<string> {
        const coming = underWay.get(keyOf(order))
        if (coming) return coming
        const kept = asRecord(parseJson((await unlessMissing(readFile(fileOf(order.cardId), 'utf8'))) ?? ''))
        return kept.prompt === order.prompt ? asText(kept.improved) : ''
      },
    }
  }
}

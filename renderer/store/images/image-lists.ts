// The image lists of one entity, read and replaced without touching anything else of its record.
import { CARD_LISTS, pictureFieldsOf } from '@shared/images/file-fields'
import type { ImageOwner } from '@shared/images/types'
import { asList, asRecord, isRecord } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { updateById } from '../core/lists'

/** `list` is the member that holds them. In a variant of a character, the variant's id stands before that. */
export type ImageListUpdate = (images: string[], list: string) => string[]

function withLists(value: unknown, [member = '', ...rest]: string[], update: ImageListUpdate): unknown {
  if (Array.isArray(value)) {
    return value.map((entry) =>
      withLists(entry, [member, ...rest], (images, list) => update(images, `${asRecord(entry).id}.${list}`)),
    )
  }
  if (!isRecord(value)) return value
  const held = value[member]
  if (rest.length > 0) return { ...value, [member]: withLists(held, rest, update) }
  return Array.isArray(held) ? { ...value, [member]: update(held, member) } : value
}

/** The plan of the colours tells of the newest card, and goes with it: the card behind it was drawn from another one. */
function withoutLostPlan<T extends object>(card: T, before: T): T {
  if (!('colorPaletteImages' in card && 'colorPaletteImages' in before)) return card
  const [newest] = asList(before.colorPaletteImages)
  return newest && !asList(card.colorPaletteImages).includes(newest) ? { ...card, colorPalettePrompt: '' } : card
}

export function withImageLists(
  held: ProjectWorkspace,
  { entityType, entityId }: ImageOwner,
  update: ImageListUpdate,
): ProjectWorkspace {
  const change = <T extends object>(card: T) =>
    withoutLostPlan(
      pictureFieldsOf(entityType).reduce<unknown>((next, { at }) => withLists(next, at.split('.'), update), card) as T,
      card,
    )
  const collection = CARD_LISTS[entityType]
  return { ...held, [collection]: updateById<{ id: string }>(held[collection], entityId, change) }
}

// The cards of characters and scenes: their forms, and who else writes on them meanwhile.
import { ASSET_KINDS } from '@shared/assets/kinds'
import { openRecord, openRecordAsItIs } from '../harness/assets'
import { button, field } from '../harness/home'
import { closeReview, reviewDialog } from '../harness/reviews'
import { card, choosePanel, discard } from '../harness/workbench'
import { type Desk, inStore, saveAll, writeElsewhere } from './desk'
import { assetPlace, type FormText, formTextPlace } from './inspection'

export const CARDS = {
  character: { panel: '角色图鉴', texts: ['角色简介', '基础外型描述'] },
  scene: { panel: '场景图谱', texts: ['场景说明', '视觉描述'] },
} as const satisfies Record<string, { panel: string; texts: FormText[] }>

export interface Card {
  kind: keyof typeof CARDS
  book: string
  name: string
}

const cardsOf = ({ ledger }: Desk, kinds: Card['kind'][]): Card[] =>
  ledger
    .namesIn()
    .flatMap((book) =>
      kinds.flatMap((kind) => ledger.namesIn(book, ASSET_KINDS[kind].label).map((name) => ({ kind, book, name }))),
    )
const ALL_KINDS = Object.keys(CARDS) as Card['kind'][]
export const hasCard = (desk: Desk, ...kinds: Card['kind'][]) =>
  cardsOf(desk, kinds.length > 0 ? kinds : ALL_KINDS).length > 0

export const cardTextPlace = ({ kind, book, name }: Card, text: FormText) =>
  formTextPlace(assetPlace(book, ASSET_KINDS[kind], name), text)

/** A scene has its card inside its family, and the panel may still show another one. */
async function openFamilyOf(desk: Desk, book: string, scene: string): Promise<void> {
  const { page } = desk.studio
  const family = await inStore<string>(
    desk,
    book,
    `const { familyId } = store.sceneLocations.find(({ name }) => name === ${JSON.stringify(scene)})
    return store.sceneFamilies.find(({ id }) => id === familyId).name`,
  )
  const back = button(page, '全部族组')
  await back.or(card(page, family)).first().waitFor()
  if (await back.isVisible()) await back.click()
  await openRecord(page, family)
  await back.waitFor()
}

/** Leaves its form open. */
export async function openCard(desk: Desk, { kind, book, name }: Card): Promise<void> {
  const { page } = desk.studio
  await inStore(desk, book, 'await store.openProject(bookId)')
  // Candidates that wait to be reviewed show themselves when their panel opens.
  const review = reviewDialog(page)
  await page.addLocatorHandler(review, () => closeReview(page, '稍后审核'))
  await choosePanel(page, CARDS[kind].panel)
  if (kind === 'scene') await openFamilyOf(desk, book, name)
  await openRecordAsItIs(page, name)
  await page.removeLocatorHandler(review)
}

/** Often one about which the model thinks, where writers can meet. */
export async function openAnyCard(desk: Desk, ...kinds: Card['kind'][]): Promise<Card> {
  const cards = cardsOf(desk, kinds.length > 0 ? kinds : ALL_KINDS)
  const awaited = cards.filter(({ name }) => desk.lateAnswers.some((answer) => answer.name === name))
  const chosen = desk.random.pick(awaited.length > 0 && desk.random.chance(0.7) ? awaited : cards)
  await openCard(desk, chosen)
  return chosen
}

/** Brings the field to the front. */
export async function fieldFor({ studio: { page } }: Desk, text: FormText) {
  if (text === '基础外型描述') await page.getByRole('tab', { name: '外型', exact: true }).click()
  return field(page, text)
}

/** Where somebody else has changed the same text, the author is asked about it, and may leave it as it is. */
export async function saveForm(
  desk: Desk,
  card: Card,
  text: FormText,
  typed: string,
  isContested: boolean,
): Promise<void> {
  const { page } = desk.studio
  const form = page.getByRole('dialog', { name: `编辑${ASSET_KINDS[card.kind].label}`, exact: true })
  const takesOwn = !isContested || desk.random.chance(0.5)
  if (takesOwn) desk.ledger.begin([cardTextPlace(card, text), typed])
  await button(form, '保存').click()
  if (isContested) await button(page, takesOwn ? '用我填写的保存' : '返回修改').click()
  if (!takesOwn) await discard(page)
  await form.waitFor({ state: 'hidden' })
  await saveAll(desk)
}

/** Somebody else writes on the same card while its form is open. Whoever saves after him sees it, and decides. */
export async function fillInCard(desk: Desk): Promise<void> {
  const { random, lateAnswers } = desk
  const card = await openAnyCard(desk)
  const { texts } = CARDS[card.kind]
  const awaited = lateAnswers.find(({ name, label }) => name === card.name && texts.some((text) => text === label))
  const own = awaited && random.chance(0.5) ? awaited.label : random.pick<FormText>(texts)
  const foreign = random.chance(0.6) ? random.pick<FormText>(texts) : undefined
  const typed = random.text(12)

  await (await fieldFor(desk, own)).fill(typed)
  if (foreign) await writeElsewhere(desk, card, foreign, cardTextPlace(card, foreign))
  await saveForm(desk, card, own, typed, own === foreign)
}

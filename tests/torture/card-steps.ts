// The card of a character: its form, who else writes on it meanwhile, and an answer of the AI that comes late.
import { ASSET_KINDS } from '@shared/assets/kinds'
import { deferred, delay } from '@shared/async/waits'
import { openRecord } from '../harness/assets'
import { button, field } from '../harness/home'
import { closeReview, reviewDialog } from '../harness/reviews'
import { choosePanel, save } from '../harness/workbench'
import { PATIENCE_MS } from '../patience'
import { answerWith, type Desk, inStore, type LateAnswer } from './desk'
import { assetPlace, CARD_TEXTS, cardTextPlace } from './inspection'

const CHARACTER = ASSET_KINDS.character
type Field = keyof typeof CARD_TEXTS

interface Card {
  book: string
  name: string
}

const castOf = ({ ledger }: Desk): Card[] =>
  ledger.namesIn().flatMap((book) => ledger.namesIn(book, CHARACTER.label).map((name) => ({ book, name })))
export const hasCast = (desk: Desk) => castOf(desk).length > 0

const placeIn = ({ book, name }: Card, text: Field) => cardTextPlace(assetPlace(book, CHARACTER, name), text)

/** Leaves the form of any character open; often the one about which the model thinks, where writers can meet. */
export async function openAnyCard(desk: Desk): Promise<Card> {
  const { studio, random, lateAnswer } = desk
  const { page } = studio
  const cast = castOf(desk)
  const awaited = cast.filter(({ book, name }) => book === lateAnswer?.book && name === lateAnswer.name)
  const card = random.pick(awaited.length > 0 && random.chance(0.7) ? awaited : cast)
  await inStore(desk, card.book, 'store.openProject(bookId)')
  // Candidates that wait to be reviewed show themselves when their panel opens.
  const review = reviewDialog(page)
  await page.addLocatorHandler(review, () => closeReview(page, '稍后审核'))
  await choosePanel(page, '角色图鉴')
  await openRecord(page, card.name)
  await page.removeLocatorHandler(review)
  return card
}

/** Resolves when the host has answered. */
async function store(desk: Desk): Promise<void> {
  await inStore(desk, '', 'await store.persistWorkspace()')
  desk.ledger.acknowledge()
}

const showTab = ({ studio: { page } }: Desk, name: string) => page.getByRole('tab', { name, exact: true }).click()

/** Somebody else writes on the same card while its form is open. Whoever saves after him sees it, and decides. */
export async function fillInCard(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const card = await openAnyCard(desk)
  const fields = Object.keys(CARD_TEXTS) as Field[]
  const [own, foreign] = [random.pick(fields), random.chance(0.6) ? random.pick(fields) : undefined]
  const [typed, written] = [random.text(12), random.text(12)]

  if (own === '基础外型描述') await showTab(desk, '外型')
  await field(page, own).fill(typed)
  if (foreign) {
    ledger.begin([placeIn(card, foreign), written])
    const change = JSON.stringify({ [CARD_TEXTS[foreign].field]: written })
    const isKnown = `({ name }) => name === ${JSON.stringify(card.name)}`
    await inStore(desk, card.book, `store.updateCharacter(store.characters.find(${isKnown}).id, ${change})`)
  }
  const isContested = own === foreign
  if (!isContested) ledger.begin([placeIn(card, own), typed])
  const form = page.getByRole('dialog', { name: '编辑角色', exact: true })
  await button(form, '保存').click()
  if (isContested) {
    const takesOwn = random.chance(0.5)
    if (takesOwn) ledger.begin([placeIn(card, own), typed])
    await button(page, takesOwn ? '用我填写的保存' : '返回修改').click()
    if (!takesOwn) await button(form, '取消').click()
  }
  await form.waitFor({ state: 'hidden' })
  await store(desk)
}

/** The model thinks for as long as the author does other things. */
export async function orderAppearance(desk: Desk): Promise<void> {
  const { random, studio } = desk
  const { book, name } = await openAnyCard(desk)
  await showTab(desk, '外型')
  const released = deferred<void>()
  const text = random.text(12)
  answerWith(desk, 'character-appearance', {
    json: { appearanceDescription: text },
    stall: 'answer',
    until: released.promise,
  })
  const card = await inStore<Pick<LateAnswer, 'projectId' | 'characterId' | 'before'>>(
    desk,
    book,
    `const { id, appearanceDescription } = store.characters.find(({ name }) => name === ${JSON.stringify(name)})
    return { projectId: bookId, characterId: id, before: appearanceDescription ?? '' }`,
  )
  await button(studio.page, 'AI 生成外型').click()
  await save(studio.page, '取消')
  desk.lateAnswer = { ...card, book, name, text, release: released.resolve }
}

/** It takes the place of the text that it was asked about. One that was written meanwhile stands. */
export async function releaseAnswer(desk: Desk): Promise<void> {
  const { studio, ledger, lateAnswer } = desk
  if (!lateAnswer) return
  desk.lateAnswer = undefined
  const { projectId, characterId, before, text, release } = lateAnswer
  // Books are renamed by other steps.
  const card = await inStore<(Card & { now: string }) | null>(
    desk,
    '',
    `const book = store.projects.find(({ id }) => id === ${JSON.stringify(projectId)})
    const found = book && store.getProjectWorkspace(book.id).characters.find(({ id }) => id === '${characterId}')
    return found ? { book: book.title, name: found.name, now: found.appearanceDescription ?? '' } : null`,
  )
  if (card?.now === before) ledger.begin([placeIn(card, '基础外型描述'), text])
  release()
  const patience = AbortSignal.timeout(PATIENCE_MS)
  const isRunning = `return store.isAiTaskRunning('character-appearance:${characterId}')`
  while (await inStore<boolean>(desk, '', isRunning)) await delay(25, patience)
  await store(desk)
  const runs = studio.query('SELECT id FROM ai_runs WHERE project_id = ? AND instr(output_json, ?)', projectId, text)
  if (card && runs.length === 0) throw new Error(`The answer ${text} is not in the run log`)
}

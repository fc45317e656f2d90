// What authors do at their desks.
import { APP_STORE } from '../harness/interface'
import type { Studio } from '../harness/studio'
import type { Random } from '../torture/random'
import type { Entry, Kind, Ledger } from './ledger'
import type { Work } from './records'

export interface Desk {
  author: number
  studio: Studio
  ledger: Ledger
  random: Random
  work: Work
}

/** Runs statements in the page, with the work opened and its `store` and `held` workspace at hand. */
export function inStore<T>(
  { studio, work: { projectId } }: Pick<Desk, 'studio' | 'work'>,
  statements: string,
): Promise<T> {
  const id = JSON.stringify(projectId)
  return studio.page.evaluate<T>(`(async (store) => {
    if (store.selectedProjectId !== ${id}) store.openProject(${id})
    const held = store.projectWorkspaces[${id}]
    ${statements}
  })(${APP_STORE})`)
}

interface Hand {
  list: string
  /** Each takes JavaScript for the id, or the id and the value. */
  create(id: string, value: string): string
  update(id: string, value: string): string
  remove(id: string): string
  read(id: string): string
}

const HANDS: Record<Kind, Hand> = {
  character: {
    list: 'characters',
    create: (id, value) => `store.createCharacter({ id: ${id}, name: ${id}, description: ${value} })`,
    update: (id, value) => `store.updateCharacter(${id}, { description: ${value} })`,
    remove: (id) => `store.deleteCharacters([${id}])`,
    read: (id) => `held.characters.find(({ id }) => id === ${id})?.description`,
  },
  prop: {
    list: 'propItems',
    create: (id, value) => `store.createPropItem({ id: ${id}, name: ${id}, description: ${value} })`,
    update: (id, value) => `store.updatePropItemInProject(store.selectedProjectId, ${id}, { description: ${value} })`,
    remove: (id) => `store.deletePropItem(${id})`,
    read: (id) => `held.propItems.find(({ id }) => id === ${id})?.description`,
  },
  chapter: {
    list: 'chapters',
    create: (_, value) =>
      `(() => { const made = store.createChapter(); store.updateChapter(made, { content: ${value} }); return made })()`,
    update: (id, value) => `store.updateChapter(${id}, { content: ${value} })`,
    remove: (id) => `store.deleteChapters([${id}])`,
    read: (id) => `(await store.readChapterWithBody(${id}))?.content`,
  },
}

const textFor = (kind: Kind, random: Random) => (kind === 'chapter' ? `<p>${random.text(12)}</p>` : random.text(8))

async function add(desk: Desk, kind: Kind): Promise<void> {
  const { ledger, random, author, work } = desk
  const value = textFor(kind, random)
  const id = `${kind}-${random.between(1e8, 1e9)}`
  const made = await inStore<string>(desk, `return ${HANDS[kind].create(JSON.stringify(id), JSON.stringify(value))}`)
  ledger.add(work.projectId, kind, made).writes.push({ author, value, before: undefined })
}

/** A record that has not come to this desk is left alone. */
async function change(desk: Desk, { kind, id, writes }: Entry, value: string | undefined): Promise<void> {
  const hand = HANDS[kind]
  const name = JSON.stringify(id)
  const write = { author: desk.author, value, before: undefined as string | undefined }
  const act = value === undefined ? hand.remove(name) : hand.update(name, JSON.stringify(value))
  const before = await inStore<string | null>(
    desk,
    `if (!held.${hand.list}.some((record) => record.id === ${name})) return null
    const before = ${hand.read(name)}
    ${act}
    return before ?? ''`,
  )
  if (before !== null) writes.push({ ...write, before })
}

async function reorder(desk: Desk): Promise<void> {
  const [from, to] = [desk.random.between(0, 9), desk.random.between(0, 9)]
  await inStore(
    desk,
    `const { chapters } = held
    store.moveChapter(chapters[${from} % chapters.length].id, chapters[${to} % chapters.length].id)`,
  )
}

/** Answers what was done. */
export async function editSomething(desk: Desk): Promise<string> {
  const { random, ledger, work } = desk
  const kind = random.pick(['character', 'prop', 'chapter', 'chapter'] as const)
  const known = ledger.entries.filter((entry) => entry.kind === kind && entry.projectId === work.projectId)
  const act = random.pick(['add', 'change', 'change', 'change', 'change', 'delete', 'reorder'] as const)
  if (act === 'reorder') await reorder(desk)
  else if (act === 'add' || known.length === 0) await add(desk, kind)
  else await change(desk, random.pick(known), act === 'delete' ? undefined : textFor(kind, random))
  return act === 'reorder' ? 'reorder the chapters' : `${act} a ${kind}`
}

/** Episodes are published only when their numbers follow one another, whoever has added or deleted some. */
export async function numberEpisodes(studio: Studio, work: Work): Promise<void> {
  await inStore(
    { studio, work },
    `for (const [index, { id, title }] of held.chapters.entries()) {
      const numbered = title.replace(/^第\\d+集/, '第' + (index + 1) + '集')
      if (numbered !== title) store.updateChapter(id, { title: numbered })
    }`,
  )
  await flush(studio)
}

/** Resolves when the host has answered the save. */
export async function save(desk: Desk): Promise<void> {
  await flush(desk.studio)
  desk.ledger.settle(desk.author, true)
}

async function flush({ page }: Studio): Promise<void> {
  const error = await page.evaluate<string>(`(async (store) => {
    for (let tries = 0; ; tries++) {
      const saved = await store.flushBeforeClose()
      if (saved.success) return ''
      if (tries === 50) return saved.error || 'skipped'
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  })(${APP_STORE})`)
  if (error) throw new Error(`Not saved: ${error}`)
}

// What authors do at their desks.
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { APP_STORE } from '../harness/interface'
import type { Random } from '../torture/random'
import { type Entry, KINDS, type Kind, type Ledger } from './ledger'
import type { Machine } from './machines'
import type { Work } from './records'

export interface Desk {
  author: number
  studio: Machine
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
    if (store.selectedProjectId !== ${id}) await store.openProject(${id})
    const held = store.projectWorkspaces[${id}]
    ${statements}
  })(${APP_STORE})`)
}

/** A work that somebody else has is not here before this studio has opened it. */
export const hasWork = ({ studio, work: { projectId } }: Pick<Desk, 'studio' | 'work'>): Promise<boolean> =>
  studio.page.evaluate(`${APP_STORE}.projects.some(({ id }) => id === ${JSON.stringify(projectId)})`)

interface Hand {
  list: string
  create(id: string, fields: Record<string, string>): string
  /** Each takes JavaScript for the id, and for a record of the fields to write. */
  update(id: string, fields: string): string
  remove(id: string): string
  /** Its texts, with the body of a chapter. */
  read(id: string): string
}

const HANDS: Record<Kind, Hand> = {
  character: {
    list: 'characters',
    create: (id, fields) =>
      `store.createCharacter({ id: ${id}, name: ${id}, description: '', ...${JSON.stringify(fields)} })`,
    update: (id, fields) => `store.updateCharacter(${id}, ${fields})`,
    remove: (id) => `store.deleteCharacters([${id}])`,
    read: (id) => `held.characters.find(({ id }) => id === ${id})`,
  },
  prop: {
    list: 'propItems',
    create: (id, fields) =>
      `store.createPropItem({ id: ${id}, name: ${id}, description: '', ...${JSON.stringify(fields)} })`,
    update: (id, fields) => `store.updatePropItemInProject(store.selectedProjectId, ${id}, ${fields})`,
    remove: (id) => `store.deletePropItem(${id})`,
    read: (id) => `held.propItems.find(({ id }) => id === ${id})`,
  },
  chapter: {
    list: 'chapters',
    create: (_, { volumeTitle, ...fields }) =>
      `(() => {
        const volumeId = ${volumeTitle ? `store.createOutlineVolume({ title: ${JSON.stringify(volumeTitle)} })` : 'undefined'}
        const made = store.createChapter(volumeId)
        store.updateChapter(made, ${JSON.stringify(fields)})
        return made
      })()`,
    update: (id, fields) => `store.updateChapter(${id}, ${fields})`,
    remove: (id) => `store.deleteChapters([${id}])`,
    read: (id) => `await store.readChapterWithBody(${id})`,
  },
}

const VOLUME_TITLES = ['第二卷：潮落', '第三卷：归航', '番外']

const textFor = (kind: Kind, random: Random) => (kind === 'chapter' ? `<p>${random.text(12)}</p>` : random.text(8))

async function add(desk: Desk, kind: Kind): Promise<void> {
  const { ledger, random, author, work } = desk
  const [field] = KINDS[kind].texts
  const value = textFor(kind, random)
  const id = `${kind}-${random.between(1e8, 1e9)}`
  // Several plan the same volumes, and each their own.
  const volumeTitle = kind === 'chapter' && random.between(1, 3) === 1 ? random.pick(VOLUME_TITLES) : ''
  const act = HANDS[kind].create(JSON.stringify(id), { [field]: value, ...(volumeTitle && { volumeTitle }) })
  const made = await inStore<string>(desk, `return ${act}`)
  ledger.add(work.projectId, kind, made).writes.push({ author, field, value, before: undefined })
}

/** Whoever deletes a chapter deletes the versions that he has of it. */
const versionsAt = ({ studio, work }: Desk, id: string): string[] =>
  studio
    .query<{ content: string }>(
      'SELECT content FROM chapter_versions WHERE project_id = ? AND chapter_id = ?',
      work.projectId,
      id,
    )
    .map(({ content }) => content)

/** Writes one of its texts, or deletes it. A record that has not come to this desk is left alone. */
export async function change(desk: Desk, entry: Entry, isDeletion = false): Promise<void> {
  const { kind, id, writes } = entry
  const { author, random } = desk
  if (isDeletion) entry.versions = [...(entry.versions ?? []), ...versionsAt(desk, id)]
  const [hand, name, texts] = [HANDS[kind], JSON.stringify(id), KINDS[kind].texts]
  const written = isDeletion ? texts : [random.pick<string>(texts)]
  const value = isDeletion ? undefined : textFor(kind, random)
  const act = isDeletion ? hand.remove(name) : hand.update(name, JSON.stringify({ [written[0]!]: value }))
  const before = await inStore<Record<string, string> | null>(
    desk,
    `if (!held.${hand.list}.some((record) => record.id === ${name})) return null
    const record = ${hand.read(name)}
    const before = Object.fromEntries(${JSON.stringify(texts)}.map((field) => [field, record?.[field] ?? '']))
    ${act}
    return before`,
  )
  if (before) writes.push(...written.map((field) => ({ author, field, value, before: before[field] })))
}

async function moveChapter(desk: Desk): Promise<void> {
  const [from, to] = [desk.random.between(0, 9), desk.random.between(0, 9)]
  await inStore(
    desk,
    `const { chapters } = held
    store.moveChapter(chapters[${from} % chapters.length].id, chapters[${to} % chapters.length].id)`,
  )
}

const plotBy = (author: number) => `作者${author}：`

/** An episode is planned anew, or one more before it. Until it is written, that is its text. */
async function plan({ author, random, ledger, ...desk }: Desk): Promise<void> {
  const { projectId } = desk.work
  const value = plotBy(author) + random.text(8)
  const summary = JSON.stringify(value)
  const id = await inStore<string | undefined>(
    desk,
    `const item = held.outlineItems[${random.between(0, 9)} % held.outlineItems.length]
    if (!item) return
    const { volumeId, title } = item
    const planned = ${random.chance(0.4)}
      ? store.createOutlineItem({ volumeId, title: title.split('：')[0] + '：新', summary: ${summary} })
      : item.id
    if (planned === item.id) store.updateOutlineItem(planned, { summary: ${summary} })
    return store.chapters.find(({ outlineItemId }) => outlineItemId === planned)?.id`,
  )
  if (!id) return
  const entry = ledger.entries.find((known) => known.projectId === projectId && known.id === id)
  const { writes } = entry ?? ledger.add(projectId, 'chapter', id)
  writes.push({ author, field: 'summary', value, before: undefined })
}

/** One of the built-in styles, or none. */
async function chooseStyle(desk: Desk): Promise<void> {
  const preset = desk.random.pick([undefined, ...BUILT_IN_VISUAL_STYLE_PRESETS])
  const profile = preset ? createBuiltInVisualStyleProfile(preset.id) : null
  await inStore(desk, `store.updateVisualStyleProfile(${JSON.stringify(profile)})`)
}

/** Answers what was done. */
export async function editSomething(desk: Desk): Promise<string> {
  const { random, ledger, work } = desk
  const kind = random.pick(['character', 'prop', 'chapter', 'chapter'] as const)
  const known = ledger.entries.filter((entry) => entry.kind === kind && entry.projectId === work.projectId)
  if (work.ownerType === 'team' && random.chance(0.4)) {
    await plan(desk)
    return 'plan an episode'
  }
  const act = random.pick(['add', 'change', 'change', 'change', 'change', 'delete', 'move', 'move', 'style'] as const)
  if (act === 'move') await moveChapter(desk)
  else if (act === 'style') await chooseStyle(desk)
  else if (act === 'add' || known.length === 0) await add(desk, kind)
  else await change(desk, random.pick(known), act === 'delete')
  if (act === 'style') return 'choose a style'
  return act === 'move' ? 'move a chapter' : `${act} a ${kind}`
}

/**
 * Episodes are published only when their numbers follow one another, whoever has added or deleted some. A new title goes to
 * the plan of an unwritten one, as the field above the text hands it on.
 */
export async function numberEpisodes(studio: Machine, work: Work): Promise<void> {
  await inStore(
    { studio, work },
    `for (const [index, { id, title, outlineItemId }] of held.chapters.filter(({ title }) => !title.includes('（冲突副本）')).entries()) {
      const numbered = title.replace(/^第\\d+集/, '第' + (index + 1) + '集')
      if (numbered === title) continue
      store.updateChapter(id, { title: numbered })
      await store.followTitle(id, title)
      if (store.getChapterWordCount(id) === 0) store.updateOutlineItem(outlineItemId, { title: numbered })
    }`,
  )
  await flush(studio)
}

/** Resolves when the host has answered the save. */
export async function save(desk: Pick<Desk, 'studio' | 'ledger' | 'author'>): Promise<void> {
  await flush(desk.studio)
  desk.ledger.settle(desk.author, true)
}

async function flush({ page }: Machine): Promise<void> {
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

// What a step in one book costs the host, in a library of 50 books against a small one.
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { delay } from '@shared/async/waits'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { abridge } from '@shared/workspace/abridged'
import type { WorkspacePayload } from '@shared/workspace/types'
import { APP_STORE } from '../harness/interface'
import { type Studio, withStudio } from '../harness/studio'
import { openStore, writeLibrary } from './library'
import { heldMemory } from './memory'
import { processorTimeOf, workOf } from './processor'
import type { Figure } from './table'
import { sideBySide } from './timing'

const ROUNDS = 5
/** A publication and a save follow a change within a second. */
const SETTLED_MS = 4000

const STEPS: [name: string, expression: (round: number) => string][] = [
  ['Host after a new chapter, 50 books', () => `${APP_STORE}.createChapter()`],
  [
    '  after a renamed card',
    (round) => `${APP_STORE}.updateCharacter('book-0-character-0', { name: '林晚 ${round}' })`,
  ],
  ['  after a changed theme', (round) => `${APP_STORE}.setTheme('${round % 2 ? 'forest' : 'ocean'}')`],
]

const createBooks = (books: number) => createLargeWorkspace({ books, chaptersPerBook: 200 })

function withBooks<T>(books: number, work: (studio: Studio) => Promise<T>): Promise<T> {
  const prepare = (userDataDir: string) => writeLibrary(join(userDataDir, 'data'), createBooks(books))
  return withStudio({ prepare }, async (studio) => {
    await studio.page.evaluate(`${APP_STORE}.openProject('book-0')`)
    await delay(SETTLED_MS)
    return work(studio)
  })
}

async function hostAfter({ page, hostPid = 0 }: Studio, expression: string): Promise<number> {
  const before = processorTimeOf(hostPid)
  await page.evaluate(`void ${expression}`)
  await delay(SETTLED_MS)
  return processorTimeOf(hostPid) - before
}

const measureSteps = () =>
  withBooks(2, (small) =>
    withBooks(50, async (large) => {
      const figures: Figure[] = []
      for (const [name, expressionOf] of STEPS) {
        let round = 0
        const times = await sideBySide(ROUNDS, {
          reference: () => hostAfter(small, expressionOf(round++)),
          measured: () => hostAfter(large, expressionOf(round++)),
        })
        figures.push({ name, ...times, against: 'with 2 books', atMost: 1.3 })
      }
      return figures
    }),
  )

/** A forced clean-up of memory goes on in other threads, whose time would count. */
async function cleanMemory(): Promise<void> {
  heldMemory()
  await delay(500)
}

/** The first save after a start, and the reading of one book's cards. Each round starts anew. */
async function afterStart(dataDirectory: string, work: 'save' | 'refresh'): Promise<number> {
  const { store, ask } = openStore(dataDirectory)
  try {
    const loaded: WorkspacePayload = JSON.parse(await ask('loadWorkspace')).payload
    if (work === 'refresh') {
      await cleanMemory()
      return await workOf(() => ask('loadWorkspace', { partial: true, projectId: 'book-0' }))
    }
    const book = loaded.workspaces['book-0']!
    const [character, ...others] = book.characters
    const characters = [{ ...character!, name: `林晚 ${Date.now()}` }, ...others]
    const page = { ...loaded, workspaces: { ...loaded.workspaces, 'book-0': { ...book, characters } } }
    const sent = JSON.parse(JSON.stringify(abridge(page, loaded)))
    await cleanMemory()
    return await workOf(() => ask('saveWorkspace', sent))
  } finally {
    await store.close()
  }
}

async function measureAfterStart(name: string, work: 'save' | 'refresh', few: number, atMost: number): Promise<Figure> {
  const root = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const [small, large] = [join(root, 'small'), join(root, 'large')]
  try {
    await writeLibrary(small, createBooks(few))
    await writeLibrary(large, createBooks(50))
    const times = await sideBySide(ROUNDS, {
      reference: () => afterStart(small, work),
      measured: () => afterStart(large, work),
    })
    return { name, ...times, against: `with ${few} books`, atMost }
  } finally {
    await rm(root, { recursive: true })
  }
}

export async function measureSmallSteps(): Promise<Figure[]> {
  return [
    ...(await measureSteps()),
    await measureAfterStart('First save after a start, 50 books', 'save', 4, 1.3),
    await measureAfterStart("One book's cards are read anew, 50 books", 'refresh', 2, 1.2),
  ]
}

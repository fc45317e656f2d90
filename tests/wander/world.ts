// An author who keeps a world beside his novel, and has an AI write it. What he says of his things, no chapter says.
import { createKnowledge } from '@main/ai/knowledge/service'
import { getTaskHandler } from '@main/ai/tasks/registry'
import { createScriptedModel, type ModelRequest, startTestAi } from '@main/ai/testing'
import { buildPromptInput } from '@main/skills/prompt-input'
import { createDraftForm, toDraftConfig } from '@renderer/chapter-studio/first-draft/config'
import { runDraft } from '@renderer/chapter-studio/first-draft/run'
import { createDraftRun } from '@renderer/chapter-studio/first-draft/state'
import { platformApi } from '@renderer/platform/api'
import type { Random } from '../torture/random'
import { Author, Fault, type Steps } from './author'
import { KEEPING_STEPS } from './keeping-steps'
import { CHAPTER_STEPS } from './steps'

/** How the store calls one of them, its name and what is said of it. */
const FORMS = {
  plotThreads: ['PlotThread', 'title', 'description'],
  worldviewEntries: ['WorldviewEntry', 'title', 'content'],
  characters: ['Character', 'name', 'description'],
  characterRelationships: ['CharacterRelationship', 'type', 'description'],
  inspirationEntries: ['InspirationEntry', 'title', 'content'],
} as const
interface Thing {
  kind: keyof typeof FORMS
  name: string
  words: string
}

/** Names what it was shown and copies from it, as ordinary models do. */
function readChapter(request: string): string {
  const [shown = '', text = ''] = request.split('本章正文：')
  const lists = shown.split('### ').filter((list) => /^(?:活跃伏笔|作者的线索)/.test(list))
  const threads = Array.from(lists.join('').matchAll(/^- (.+?)(?:\[\w+\])?: (.*?)。?(?: \(.*\))?$/gm))
  const told = threads.flatMap(([, id = '', description]) => (text.includes(id) ? { id, description } : []))
  const foreshadowing_delta = {
    planted: told.slice(0, text.length % 3).map((one) => ({ ...one, type: '物证', method: '特写' })),
    advanced: told.map(({ id }) => ({ id, clue: `${id}有人提起` })),
  }
  return JSON.stringify({ foreshadowing_delta, timeline: { events: ['有人来过'] } })
}

export class Worldbuilder extends Author {
  things: Thing[] = []
  /** What he has said of things, and says no more. */
  readonly former = new Set<string>()
  /** What the model is told for one draft and its reading, and what it answers next. */
  request = ''
  replies: string[] = []
  #characters = 0

  /** The host's own AI work. */
  override async begin(random: Random): Promise<void> {
    const model = createScriptedModel(Array(999).fill(this.#answer), [])
    const knowledge = createKnowledge({ ...this.host, model })
    const skills = { ...startTestAi([], []).skills, buildPromptInput }
    startTestAi([], [], { ...this.host, model, knowledge, skills, getTaskHandler })
    await super.begin(random)
    this.store.updateActiveAiProfileModel('writer')
  }

  #answer = async ({ system, user }: ModelRequest): Promise<string> => {
    this.request += user
    return system.startsWith('你是状态变更提取器') ? readChapter(user) : this.replies.shift()!
  }

  protected override get people(): string[] {
    return [...super.people, ...this.things.map(({ name }) => name)]
  }

  /** No two have a character in common, so that nobody takes one for another. */
  word = (): string => String.fromCodePoint(...Array.from({ length: 4 }, () => 0x9b42 + (this.#characters++ % 732)))

  held = ({ kind, name }: Thing): { id: string } | undefined =>
    [...this.store[kind]].find((one) => Object.values(one).includes(name))

  put(thing: Thing, id = ''): void {
    const [noun, title, text] = FORMS[thing.kind]
    const fields = { [title]: thing.name, [text]: `${thing.words}。` } as never
    if (id) this.store[`update${noun}`](id, fields)
    else this.store[`create${noun}`](fields)
  }

  checkWorld(): void {
    const lost = this.things.find((thing) => !Object.values(this.held(thing) ?? {}).includes(`${thing.words}。`))
    if (lost) throw new Fault('thing-changed', JSON.stringify(lost))
  }
}

export const WORLD_STEPS: Steps<Worldbuilder> = {
  ...CHAPTER_STEPS,
  ...KEEPING_STEPS,
  enter: {
    weight: 12,
    async run(author, random) {
      const kind = random.pick(Object.keys(FORMS) as Thing['kind'][])
      if (kind === 'characterRelationships' && author.store.characters.length < 2) return false
      const thing = { kind, name: author.word(), words: author.word() }
      author.put(thing)
      author.things.push(thing)
    },
  },
  change: {
    weight: 12,
    async run(author, random) {
      const thing = random.shuffle(author.things)[0]
      if (!thing) return false
      const { id } = author.held(thing)!
      const part = random.pick(['name', 'words', 'words'] as const)
      if (part === 'words') author.former.add(thing.words)
      thing[part] = author.word()
      author.put(thing, id)
    },
  },
  discard: {
    weight: 4,
    async run(author, random) {
      const thing = random.shuffle(author.things)[0]
      if (!thing) return false
      author.store[`delete${FORMS[thing.kind][0]}`](author.held(thing)!.id)
      for (const gone of author.things.filter((one) => !author.held(one))) author.former.add(gone.words)
      author.things = author.things.filter((one) => author.held(one))
    },
  },
  draft: {
    weight: 12,
    async run(author, random) {
      const { store, projectId } = author
      const chapterId = author.chapters.find(({ id }) => !author.textOf(id).length)?.id ?? store.createChapter()
      const [project, chapter] = [store.currentProject!, author.chapter(chapterId)]
      const about = random.shuffle(author.things.filter(({ kind }) => kind !== 'inspirationEntries'))[0]
      const userPrompt = about ? `写到${about.name}。` : ''
      const config = toDraftConfig({ ...createDraftForm(project, chapter), userPrompt }, project, chapter)
      const lines = author.sentences(random, 8, 12)
      author.replies = ['{"memo":{"currentTask":"去渡口"}}', `<正文>\n${lines.join('\n\n')}\n</正文>`]
      author.request = ''
      const isRead = new Promise((resolve) => platformApi.onChapterPostGenerationIssues(resolve))
      const run = createDraftRun({ projectId, chapterId, isShortDrama: false }, config)
      await runDraft(store, run, config, new AbortController().signal)
      if (run.outcome !== 'done') throw new Fault('draft', run.executionLabel)
      author.means(chapterId, lines)
      await author.save()
      await isRead
      const { request, former } = author
      const old = [...former].find((words) => request.includes(words))
      if (old) throw new Fault('told-former', request.slice(Math.max(0, request.indexOf(old) - 200)).slice(0, 250))
      if (about && !request.includes(about.words)) throw new Fault('untold-thing', JSON.stringify(about))
    },
  },
}

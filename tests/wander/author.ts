// An author who knows what he means, at the page's own store and editor.
import { type DocumentKey, mainDocumentKey } from '@renderer/chapter-studio/editor/document-key'
import type { AppStore } from '@renderer/store'
import type { OutdatedChapters } from '@shared/channels/workspace'
import type { ChapterRecord } from '@shared/chapters/types'
import type { ProjectKind } from '@shared/projects/types'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { readUnitTitle } from '@shared/text/unit-titles'
import type { Random } from '../torture/random'
import type { Host, Page } from './host'
import { BRANCHES, isScene, linesIn, markOf, numberOf, STEMS, sentencesIn } from './marks'

const NAMES =
  '归航 雾港 账本 来信 夜渡 旧伞 灯塔 盐场 断桥 渔火 铜铃 纸船 暗礁 潮声 落锁 空船 远灯 石阶 药铺 绳结 长堤 白帆'
const OPENINGS = '把灯笼挂上 推开门，看见 数到 摸到 在纸上写下 吹灭了 合上 终于认出 从袖里抽出 一早守着'
const ENDINGS =
  '号桩，潮水已经退了 这两个字，手抖得厉害 旧仓的封条，日期是假的 铺子的后门，里面有人在哭 巷口的茶摊，茶已经凉透 柜子里少掉的那一页'
const [names, openings, endings] = [NAMES, OPENINGS, ENDINGS].map((list) => list.split(' ')) as [
  string[],
  string[],
  string[],
]

export interface Step<Who = Author> {
  weight: number
  /** What the step may change beside texts: nothing else, titles and new ties to the plan, or the order, too. */
  moves?: 'titles' | 'order'
  /** Answers false where there is nothing to do it with. */
  run(author: Who, random: Random): Promise<unknown>
}
export type Steps<Who = Author> = Record<string, Step<Who>>

export class Fault extends Error {
  constructor(
    readonly kind: string,
    details: string,
  ) {
    super(`${kind}: ${details}`)
  }
}

export class Author {
  /** What each chapter says, as he means it. */
  readonly texts = new Map<string, string[]>()
  /** All that a chapter has ever said. */
  readonly drafts = new Map<string, Set<string>>()
  /** Whole texts that gave way to others, or that he has saved. */
  kept: { id: string; text: string }[] = []
  /** What was made from texts: by chapter, the text that it had. */
  readonly made: Record<Exclude<keyof OutdatedChapters, 'outgrown'> | 'states', Map<string, string>> = {
    reviews: new Map(),
    humanized: new Map(),
    storyboards: new Map(),
    states: new Map(),
    summaries: new Map(),
  }
  /** By the plot of each summary, the text that it tells. */
  readonly summedUp = new Map<string, string>()
  /** The plots that summaries and the story's state tell, by chapter. */
  readonly told = { summaries: new Map<string, string>(), states: new Map<string, string>() }
  /** The manuscript as it was last exported. */
  exported: ManuscriptPart[] | undefined
  readonly trail: string[] = []
  lead = '林晚'
  namesChapters = true
  countsPerVolume = false
  writesScenes = false
  projectId = ''
  serial = 0
  #otherPage: Page | undefined

  constructor(
    readonly host: Host,
    public page: Page,
    readonly kind: ProjectKind,
  ) {}

  get store(): AppStore {
    return this.page.store
  }

  get isDrama() {
    return this.kind === 'short-drama'
  }
  /** In the order of the book. */
  get chapters(): ChapterRecord[] {
    const { chapters, outlineVolumes } = this.store
    return outlineVolumes.flatMap(({ id }) => chapters.filter(({ volumeId }) => volumeId === id))
  }
  get written() {
    return this.chapters.filter(({ id }) => this.textOf(id).length > 0)
  }
  textOf = (id: string): string[] => this.texts.get(id) ?? []

  /** What of a text matters for that which was made from it. */
  tells = (_made: keyof Author['made'], text: string): string => text

  chapter(id: string): ChapterRecord {
    const found = this.store.chapters.find((chapter) => chapter.id === id)
    if (!found) throw new Fault('chapter-gone', id)
    return found
  }

  protected get people(): string[] {
    return [this.lead, this.lead, '沈砚', '老秤匠', '账房先生']
  }
  sentence(random: Random): string {
    return `${random.pick(this.people)}${random.pick(openings)}${markOf(++this.serial, STEMS)}${random.pick(endings)}。`
  }
  sentences(random: Random, least: number, most: number): string[] {
    const lines = Array.from({ length: random.between(least, most) }, () => this.sentence(random))
    return this.writesScenes && lines.length > 1 ? [`-${(++this.serial % 900) + 1} 渡口 夜 内`, ...lines] : lines
  }
  /** The number of a scene begins with that of its episode. */
  typed = (line: string, title: string) => (isScene(line) ? `${numberOf(title) || 1}${line}` : line)
  plot = (): string => markOf(++this.serial, BRANCHES)
  name(): string {
    const serial = ++this.serial
    return names[serial % names.length]! + names[Math.floor(serial / names.length) % names.length]!
  }
  titled(number: number, name = this.namesChapters ? this.name() : ''): string {
    return `第${number}${this.isDrama ? '集' : '章'}${name && `：${name}`}`
  }

  async begin(_random: Random): Promise<void> {
    this.projectId = this.store.createProjectWorkspace({
      project: { title: '书', projectKind: this.kind, genre: '悬疑' },
    })
    await this.save()
  }

  async save(): Promise<void> {
    for (let again = true; again; again = this.store.isPersistencePending || this.store.hasUnsavedWork) {
      await settled()
      const saved = await this.store.flushBeforeClose()
      if (!saved.success) throw new Fault('save', saved.error)
    }
  }

  async #open(id: string) {
    this.store.showView('chapter-studio')
    this.store.selectChapter(id)
    await this.store.ensureChapterBodyLoaded(id)
    await settled()
    const { chapterEditor } = this.page.editor
    const shown = chapterEditor.getReviewDocumentKey()
    if (shown !== mainDocumentKey(id)) throw new Fault('editor', `shows ${shown}, not ${id}`)
    return chapterEditor
  }

  /** Types, corrects or cuts until the chapter has these sentences. What he leaves is not touched. */
  async write(id: string, sentences: readonly string[]): Promise<void> {
    const { editor, flushEditorContent } = await this.#open(id)
    const paragraphs = editor.state.doc.children
    const before = paragraphs.map(({ textContent }) => linesIn(textContent)[0] ?? textContent)
    const heading = before.filter((text) => text && linesIn(text).length === 0)
    const after = [...heading, ...sentences]
    let same = 0
    while (same < before.length && before[same] === after[same]) same++
    const rest = Math.min(before.length, after.length) - same
    let sameBehind = 0
    while (sameBehind < rest && before.at(-1 - sameBehind) === after.at(-1 - sameBehind)) sameBehind++
    const sizeOf = (some: typeof paragraphs) => some.reduce((size, { nodeSize }) => size + nodeSize, 0)
    const from = sizeOf(paragraphs.slice(0, same))
    const to = from + sizeOf(paragraphs.slice(same, before.length - sameBehind))
    const typed = after
      .slice(same, after.length - sameBehind)
      .map((text) => `<p>${this.typed(text, this.chapter(id).title)}</p>`)
    if (typed.length) editor.commands.insertContentAt({ from, to }, typed.join(''))
    else if (to > from) editor.commands.deleteRange({ from, to })
    flushEditorContent()
    this.means(id, sentences)
  }

  /** The chapter says this now, and whoever undoes may come back to it. */
  means(id: string, sentences: readonly string[]): void {
    const drafts = this.drafts.get(id) ?? new Set([''])
    this.drafts.set(id, drafts.add(this.textOf(id).join('\n')).add(sentences.join('\n')))
    this.texts.set(id, [...sentences])
  }

  /** Answers whether anything was undone. */
  async undo(times: number, command: 'undo' | 'redo' = 'undo'): Promise<boolean> {
    const id = this.store.selectedChapterId
    const { editor, flushEditorContent } = await this.#open(id)
    const done = Array.from({ length: times }, () => editor.commands[command]()).some(Boolean)
    // Storage never gives up a whole text for nothing, and the page says so.
    while (sentencesIn(editor.state.doc.textContent).length === 0 && editor.commands.redo());
    flushEditorContent()
    const text = await this.read(id)
    if (!this.drafts.get(id)?.has(text.join('\n')))
      throw new Fault('undo', `${this.chapter(id).title} never said ${text}`)
    this.means(id, text)
    return done
  }

  async plainText(id: string): Promise<string> {
    return getPlainTextFromEditorContent(
      await this.store.peekChapterBody(this.chapter(id), this.store.selectedProjectId),
    )
  }
  /** What the studio holds. */
  async read(id: string): Promise<string[]> {
    return linesIn(await this.plainText(id))
  }

  /** In the field above the text. */
  async retitle(id: string, title: string): Promise<void> {
    const former = this.chapter(id).title
    if (former === title) return
    await this.#open(id)
    const key: DocumentKey = mainDocumentKey(id)
    this.page.editor.updateActiveDocumentTitle(key, title)
    this.page.editor.followTitle(key, former)
    await this.save()
    if (this.chapter(id).title !== title)
      throw new Fault('title', `${former}, called ${title}, became ${this.chapter(id).title}`)
  }

  /** Numbers all chapters by hand, the last one first. */
  async renumber(): Promise<void> {
    const { chapters } = this
    const numberIn = (at: number) =>
      this.countsPerVolume
        ? chapters.slice(0, at + 1).filter(({ volumeId }) => volumeId === chapters[at]!.volumeId).length
        : at + 1
    const numbered = chapters.map(
      ({ id, title }, at) => [id, this.titled(numberIn(at), readUnitTitle(title)?.name ?? title)] as const,
    )
    for (const [id, title] of numbered.reverse()) await this.retitle(id, title)
  }

  /** A text that another one takes the place of must be found again. */
  keep(id: string, text = this.textOf(id)): void {
    if (text.length) this.kept.push({ id, text: text.join('\n') })
  }

  async #openBook(): Promise<void> {
    this.page = await this.host.openPage()
    await this.page.inside(() => this.store.openProject(this.projectId))
    await settled()
  }

  async reopen(): Promise<void> {
    await this.save()
    this.page.close()
    await this.#openBook()
  }

  /** Goes to the other window, in which the book is open, too. */
  async changeWindow(): Promise<void> {
    const former = this.page
    if (this.#otherPage) this.page = this.#otherPage
    else await this.#openBook()
    this.#otherPage = former
  }

  get hasOtherWindow(): boolean {
    return !!this.#otherPage
  }

  close(): void {
    this.page.close()
    this.#otherPage?.close()
  }
}

export interface ManuscriptPart {
  /** The chapter that it was exported from. */
  id?: string
  title: string
  volumeTitle: string
  sentences: string[]
}

export const settled = () => new Promise((resolve) => setTimeout(resolve, 0))

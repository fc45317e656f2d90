// An author who has his dramas filmed.

import { runScriptSplitBatch } from '@renderer/storyboard/batch'
import { currentSplitDocument } from '@renderer/storyboard/publication-state'
import { removeSegment } from '@renderer/storyboard/write-repaired'
import { parseStoryboardVideos } from '@shared/canvas/storyboard-videos'
import { renamedIn } from '@shared/episodes/name-index'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { isRemoval, reportOnScript } from '@shared/storyboard/script-changes'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import type { CanvasCard } from '../../../canvas/board/card'
import { followStoryboard, importStoryboard, storyboardOf } from '../../../canvas/board/storyboard-import'
import type { Random } from '../../torture/random'
import { Author, Fault } from '../author'
import type { Host, Page } from '../host'
import { sentencesIn } from '../marks'
import { STORYBOARD_MODEL } from './stage'

const SKILL = { id: 'director-storyboard-short-drama', name: '分镜', version: '1.16.0', scope: 'cloud' } as const
/** Who gets another one is still known by his given name. */
export const SURNAMES = '顾宋叶秦江'
const CALLED = new RegExp(`[林沈周苏${SURNAMES}](?=[晚砚屿禾])`, 'g')
const PLACE = /(?<=^\d*-\d+ )\S+/gm
const UNSPOKEN = /^[^：\n]*/gm
/** How an action may end, too short to be found again by its words. */
const SOUNDS = ['', '当，当，当。', '忽然停住。']
/** Nothing happens there. */
const EMPTY_SCENE = /^-\d+ .*\n(?=-\d+ )/gm

interface Clip {
  url: string
  chapterId: string
  cardId: string
  prompt: string
}

export class Filmer extends Author {
  cast = ['林晚', '沈砚', '周屿', '苏禾']
  places = ['旧码头', '沈家客厅', '盐场账房']
  /** What was paid for. */
  readonly clips: Clip[] = []
  readonly warnings: string[] = []

  constructor(host: Host, page: Page) {
    super(host, page, 'short-drama')
  }

  protected override get people() {
    return this.cast
  }
  override sentence(random: Random): string {
    const line = super.sentence(random)
    if (random.chance(0.25)) return `△${line}${random.pick(SOUNDS)}`
    return `${line.slice(0, 2)}：${random.chance(0.1) ? `${random.pick(this.cast)}，` : ''}${line.slice(2)}`
  }
  /** Another name, of a place too, makes nothing older, unless somebody speaks it before the camera. */
  override tells = (made: keyof Author['made'], text: string): string => {
    const rename = (part: string) => part.replace(CALLED, '').replace(PLACE, '')
    return made === 'storyboards' ? text.replace(EMPTY_SCENE, '').replace(UNSPOKEN, rename) : rename(text)
  }
  scene = (random: Random) =>
    `-${++this.serial} ${random.pick(this.places)} ${random.pick(['日', '夜'])} ${random.pick(['内', '外'])}`
  override sentences(random: Random, least: number, most: number): string[] {
    const lines = super.sentences(random, least, most)
    return lines.length > 1 ? [this.scene(random), ...lines] : lines
  }

  override async begin(random: Random): Promise<void> {
    await super.begin(random)
    for (const name of this.cast) await this.draw('character', this.store.createCharacter({ name }))
    for (const name of this.places) await this.draw('scene_location', this.store.createOwnScene({ name }))
    for (let episodes = 0; episodes < 2; episodes++) {
      const id = episodes ? this.store.createChapter() : this.store.chapters[0]!.id
      await this.write(id, [...this.sentences(random, 2, 6), ...this.sentences(random, 2, 6)])
    }
    await this.split(this.chapters.map(({ id }) => id))
    for (const { id } of this.chapters) await this.film(id, random)
  }

  async draw(entityType: 'character' | 'scene_location', entityId: string): Promise<string> {
    await this.save()
    const owner = { projectId: this.projectId, entityType, entityId }
    const path = await this.host.stage.draw(owner)
    this.store.applyGeneratedWorkspaceImageCandidates(owner, [path], { markUnread: false })
    await this.save()
    return path
  }

  /** Of the head of a scene alone there is no storyboard. */
  get filmable() {
    return this.written.filter(({ id }) => this.textOf(id).flatMap(sentencesIn).length > 0)
  }
  storyboard(chapterId: string) {
    return currentSplitDocument(this.store.chapterParallelDocuments.filter((each) => each.chapterId === chapterId))
  }
  storyboardText = (chapterId: string) => getScriptSplitTextFromEditorContent(this.storyboard(chapterId)?.content ?? '')

  /** Has episodes split as the dialog for several does. Answers what was paid for. */
  async split(chapterIds: readonly string[]): Promise<string[]> {
    const { orders } = this.host.stage
    const before = orders.length
    const say = (text: unknown) => {
      this.warnings.push(String(typeof text === 'function' ? text() : text))
      return { type: 'info' as const, destroy() {} }
    }
    const { failed, errors } = await runScriptSplitBatch(
      this.store,
      { success: say, warning: say, error: say },
      {
        chapters: this.chapters.filter(({ id }) => chapterIds.includes(id)),
        ...{ skill: SKILL, modelKey: STORYBOARD_MODEL, skipsMade: true, storyboardAutoSoftCheckEnabled: false },
        storyboardOptions: normalizeStoryboardOptions({
          scriptSplitStoryboardDuration: '15',
          scriptSplitStoryboardShotPacing: 'classic',
          scriptSplitStoryboardAspectRatio: '9:16',
          scriptSplitStoryboardSegmentCount: 'unlimited',
        }),
      },
    )
    await this.save()
    for (const id of chapterIds) {
      await this.#cutSegments(id)
      this.made.storyboards.set(id, this.textOf(id).join('\n'))
    }
    if (failed) throw new Fault('split-failed', `${JSON.stringify(errors)} ${this.warnings}`)
    return orders.slice(before)
  }

  /** Takes out the segments of which the script has nothing left, as their storyboard proposes. */
  async #cutSegments(chapterId: string): Promise<void> {
    const held = this.storyboard(chapterId)
    const script = await this.plainText(chapterId)
    const gone = held && reportOnScript(held, script, renamedIn(this.store))?.issues.find(isRemoval)
    if (!gone) return
    removeSegment(this.store, held, script, Number(gone.shotIds[0]))
    await this.save()
    await this.#cutSegments(chapterId)
  }

  /** The board as the page shows it, which follows its storyboard. */
  async board(chapterId: string) {
    const { assets, withBoards } = this.host.stage
    const { content, outputs } = withBoards((boards) => boards.read(chapterId))
    const documentId = storyboardOf(content)
    if (!documentId) return { content, outputs }
    const context = await assets.getStoryboardContext(this.projectId, documentId)
    const managed = assets.getManagedAssets(this.projectId)
    const follow = (board: typeof content) => followStoryboard(board, outputs, documentId, context, managed)
    return { content: follow(content), outputs, follow }
  }

  hasBoard = (chapterId: string) => this.host.stage.withBoards((boards) => boards.chapterIds().includes(chapterId))

  /** Brings the storyboard onto the canvas and orders clips of some segments that have none. */
  async film(chapterId: string, random: Random): Promise<unknown> {
    const document = this.storyboard(chapterId)
    if (!document) return false
    const { assets, withBoards } = this.host.stage
    const { projectId } = this
    withBoards((boards) => boards.open({ id: projectId, name: '书' }, { id: chapterId, name: '集' }))
    const held = await this.board(chapterId)
    const { content } = importStoryboard(held.content, held.outputs, {
      ...(await assets.getStoryboardContext(projectId, document.id)),
      videos: parseStoryboardVideos(this.storyboardText(chapterId)).videos,
      source: { projectId, chapterId, documentId: document.id },
      episodeAssets: await assets.getEpisodeAssets(projectId, chapterId),
    })
    const isOpen = ({ id, segment }: CanvasCard) => segment && !segment.isReplaced && !held.outputs[id]?.results.length
    const ordered = random.shuffle(content.cards.filter(isOpen)).slice(0, random.between(1, 6))
    withBoards((boards) => {
      boards.saveContent(chapterId, content)
      for (const { id, prompt } of ordered) {
        const url = `/output/${this.clips.length + 1}.mp4`
        boards.saveOutput(chapterId, id, { results: [{ kind: 'video', url, mimeType: 'video/mp4', createdAt: '' }] })
        this.clips.push({ url, chapterId, cardId: id, prompt })
      }
    })
    return true
  }
}

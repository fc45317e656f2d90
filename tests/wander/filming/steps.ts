// What happens to a drama while it is being filmed.
import { serializeStoryboardMarkdownToHtml } from '@renderer/markdown/editor-html'
import { renamer } from '@shared/chapters/source-mark'
import { buildLegacyBaseAppearance } from '@shared/characters/appearance'
import { renamedCast } from '@shared/episodes/name-index'
import { unquotedRenamed } from '@shared/storyboard/present-names'
import { splitStoryboardVideoBlocks } from '@shared/storyboard/segments'
import { Fault, type Steps, settled } from '../author'
import { isScene, sentencesIn } from '../marks'
import { type Filmer, SURNAMES } from './filmer'

const LOOKS = ['婚纱', '蓑衣', '囚服']
const PLACES = ['灯塔', '渡口', '戏园后台', '城楼', '新码头']

const unique = (marks: string[]) => [...new Set(marks)].toSorted().join()

export const FILMING_STEPS: Steps<Filmer> = {
  storyboard: {
    weight: 8,
    async run(filmer, random) {
      const episodes = filmer.filmable
      if (!episodes.length) return false
      const ids = (random.chance(0.5) ? episodes : [random.pick(episodes)]).map(({ id }) => id)
      const paid = await filmer.split(ids)
      filmer.trail.push(`  paid: ${paid}`)
      for (const id of ids) {
        const [told, meant] = [filmer.storyboardText(id), filmer.textOf(id).join()].map((text) =>
          unique(sentencesIn(text)),
        )
        if (told !== meant) throw new Fault('split-text', `${filmer.chapter(id).title} tells ${told} of ${meant}`)
      }
      const again = await filmer.split(ids)
      if (again.length) throw new Fault('split-again', `${again}; the page says ${filmer.warnings}`)
    },
  },
  moveScene: {
    weight: 2,
    async run(filmer, random) {
      const [from, to] = random.shuffle(filmer.filmable)
      const text = from && to ? filmer.textOf(from.id) : []
      const at = text.findLastIndex(isScene)
      if (!from || !to || at < 1) return false
      await filmer.split([from.id, to.id])
      const scene = sentencesIn(text.slice(at).join())
      const filmed = splitStoryboardVideoBlocks(filmer.storyboardText(from.id))
        .map(({ block }) => block.replace(/\d+/, ''))
        .filter((block) => sentencesIn(block).some((mark) => scene.includes(mark)))
      const [first] = random.shuffle([[], [from.id]])
      const [own, moved] = [filmer.textOf(to.id), text.slice(at)]
      await filmer.write(from.id, text.slice(0, at))
      // Whoever begins an episode with it may leave its head behind.
      await filmer.write(
        to.id,
        own[0] && isScene(own[0]) && random.chance(0.3) ? [...moved.slice(1), ...own] : [...own, ...moved],
      )
      // The other window takes in what was written, and only then is this one alone.
      await filmer.save()
      await filmer.page.inside(() => filmer.split(first ?? []))
      await filmer.page.inside(() => filmer.split([to.id]))
      const called = renamer(renamedCast(filmer.store.characters))
      const present = filmed.map((block) => unquotedRenamed(block, called))
      const anew = splitStoryboardVideoBlocks(filmer.storyboardText(to.id))
        .map(({ block }) => block.replace(/\d+/, ''))
        .filter((block) => sentencesIn(block).some((mark) => scene.includes(mark)) && !present.includes(block))
      // One that films the end of the scene before, too, stays there, and its neighbours may be cut otherwise.
      const isOfScene = (block: string) => sentencesIn(block).every((mark) => scene.includes(mark))
      if (filmed.every(isOfScene) && anew.length)
        throw new Fault('moved-scene', `${to.title} films ${scene} anew, which ${from.title} had`)
    },
  },
  undoSplit: {
    weight: 3,
    async run(filmer, random) {
      const { store, page, made } = filmer
      const chapter = random.pick(filmer.chapters)
      const document = filmer.storyboard(chapter.id)
      const source = made.storyboards.get(chapter.id)
      if (!document || !filmer.filmable.includes(chapter) || source === undefined) return false
      store.selectChapterDocument(chapter.id, document.id)
      await settled()
      const before = filmer.storyboardText(chapter.id)
      const isBack = () => filmer.storyboardText(chapter.id) === before
      await filmer.split([chapter.id])
      await settled()
      if (isBack()) return
      const { editor, flushEditorContent } = page.editor.chapterEditor
      while (!isBack()) {
        if (!editor.commands.undo()) throw new Fault('undo-split', `${chapter.title} has lost its storyboard`)
        flushEditorContent()
      }
      made.storyboards.set(chapter.id, source)
    },
  },
  film: {
    weight: 8,
    run: (filmer, random) => filmer.film(random.pick(filmer.chapters).id, random),
  },
  insertEpisode: {
    weight: 2,
    moves: 'titles',
    async run(filmer) {
      const { store } = filmer
      const planned = new Set(store.outlineItems.map(({ id }) => id))
      for (const { title, volumeId, outlineItemId } of store.chapters)
        if (!planned.has(outlineItemId)) store.createOutlineItem({ title, volumeId })
      await filmer.split(filmer.filmable.map(({ id }) => id))
      const [first] = store.outlineItems
      if (!first) return false
      store.createOutlineItemsAfter(first.id, [{ title: '夜宴', summary: `${filmer.plot()}被人调了包。` }])
      await filmer.save()
      const paid = await filmer.split(filmer.filmable.map(({ id }) => id))
      filmer.trail.push(`  ${store.chapters.map(({ title }) => title).join('、')}`)
      if (paid.length) throw new Fault('split-again', `${paid}; the page says ${filmer.warnings}`)
    },
  },
  removeCard: {
    weight: 2,
    async run(filmer, random) {
      const { id } = random.pick(filmer.chapters)
      if (!filmer.hasBoard(id)) return false
      const { content } = await filmer.board(id)
      if (!content.cards.length) return false
      const card = random.pick(content.cards)
      const cards = content.cards.filter((each) => each !== card)
      const removed = [{ ...card, removedAt: '2027-01-01' }, ...content.removed]
      filmer.host.stage.withBoards((boards) => boards.saveContent(id, { ...content, cards, removed }))
    },
  },
  moveSegment: {
    weight: 2,
    async run(filmer, random) {
      const { id } = random.pick(filmer.chapters)
      const blocks = splitStoryboardVideoBlocks(filmer.storyboardText(id)).map(({ block }) => block)
      // What one without speech tells is known by its neighbours.
      if (blocks.length < 2 || !blocks.every((block) => block.includes('说：'))) return false
      const moved = random
        .shuffle(blocks)
        .map((block, at) => block.replace(/^## 视频编号 \d+/, `## 视频编号 ${String(at + 1).padStart(2, '0')}`))
      const content = serializeStoryboardMarkdownToHtml(
        ['# 自动分镜', ...moved, '## 自检', '- 已核对全部镜头'].join('\n'),
      )
      filmer.store.updateChapterParallelDocument(filmer.storyboard(id)!.id, { content })
    },
  },
  picture: {
    weight: 2,
    run: (filmer, random) => filmer.draw('character', random.pick(filmer.store.characters).id),
  },
  look: {
    weight: 2,
    async run(filmer, random) {
      const person = random.pick(filmer.store.characters)
      const name = random.pick(LOOKS)
      if (person.appearanceVariants.some((look) => look.name === name)) return false
      const images = person.characterImages.slice(0, 1)
      const base = { ...buildLegacyBaseAppearance({ characterId: person.id, appearanceDescription: '' }), images }
      const [first = base, ...others] = person.appearanceVariants
      const path = await filmer.draw('character', person.id)
      const look = { ...first, id: `${person.id}-${name}`, name, isBase: false, deltaDescription: name, images: [path] }
      const baseAppearanceId = person.baseAppearanceId || first.id
      filmer.store.updateCharacter(person.id, { appearanceVariants: [first, ...others, look], baseAppearanceId })
    },
  },
  renamePlace: {
    weight: 1,
    async run(filmer, random) {
      const { store } = filmer
      const former = random.pick(filmer.places)
      const name = random.pick(PLACES)
      const place = store.sceneLocations.find((each) => each.name === former)
      if (!place || filmer.places.includes(name)) return false
      const ids = filmer.filmable.map(({ id }) => id)
      await filmer.split(ids)
      store.updateSceneLocation(place.id, { name })
      filmer.places = filmer.places.map((each) => (each === former ? name : each))
      filmer.exported = undefined
      const renamed = (line: string) => (isScene(line) ? line.replace(former, name) : line)
      for (const { id } of filmer.written) await filmer.write(id, filmer.textOf(id).map(renamed))
      await filmer.save()
      const paid = await filmer.split(ids)
      if (paid.length) throw new Fault('split-again', `${former} is ${name}: ${paid}; the page says ${filmer.warnings}`)
    },
  },
  renameLead: {
    weight: 1,
    async run(filmer, random) {
      const at = random.between(0, filmer.cast.length - 1)
      const former = filmer.cast[at]!
      const name = `${random.pick([...SURNAMES])}${former.slice(1)}`
      const person = filmer.store.characters.find((each) => each.name === former)
      if (!person || filmer.cast.includes(name)) return false
      filmer.store.saveCharacterForm(person.id, { ...person, name })
      filmer.cast[at] = name
      // Of a file with the former name the page says that all would count as older.
      filmer.exported = undefined
      for (const { id } of filmer.written)
        await filmer.write(
          id,
          filmer.textOf(id).map((line) => line.replaceAll(former, name)),
        )
    },
  },
}

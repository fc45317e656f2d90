// Manuscripts and outlines that come back from a word processor.
import { useKnownChapters } from '@renderer/transfer/use-known-chapters'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { hasOwnName } from '@shared/text/episode-titles'
import { readUnitTitle } from '@shared/text/unit-titles'
import { findKnownChapters } from '@shared/transfer/known-chapters'
import { readOutline } from '@shared/transfer/outline-units'
import { buildChapterTextImportPayload, buildOutlineTextImportPayload } from '@shared/transfer/payloads'
import { hasOtherName } from '@shared/transfer/revision'
import { readManuscript } from '@shared/transfer/units'
import type { Random } from '../torture/random'
import { type Author, Fault, type ManuscriptPart, type Steps } from './author'
import { expectSame, portray } from './keeping-steps'
import { numberOf, plotsIn, sentencesIn } from './marks'

/** Copies beside the book are not exported. */
const exportBook = (author: Author): ManuscriptPart[] =>
  chaptersOfBook(author.written).map(({ id, title, volumeId }) => ({
    id,
    title,
    volumeTitle: author.store.outlineVolumes.find((volume) => volume.id === volumeId)!.title,
    sentences: author.textOf(id),
  }))

/** The parts with higher numbers than this one go on counting, as far as they are counted together. */
function renumberBehind(author: Author, file: ManuscriptPart[], { title, volumeTitle }: ManuscriptPart, by: number) {
  for (const part of file)
    if (numberOf(part.title) > numberOf(title) && (!author.countsPerVolume || part.volumeTitle === volumeTitle))
      part.title = author.titled(numberOf(part.title) + by, readUnitTitle(part.title)?.name)
}

function addPart(author: Author, file: ManuscriptPart[], at: number, sentences: string[]): void {
  const { title, volumeTitle } = file[at]!
  renumberBehind(author, file, file[at]!, 1)
  file.splice(at + 1, 0, { title: author.titled(numberOf(title) + 1), volumeTitle, sentences })
}

const EDITS: Record<string, (author: Author, file: ManuscriptPart[], at: number, random: Random) => void> = {
  rewrite(author, file, at, random) {
    const { sentences } = file[at]!
    file[at]!.sentences = sentences.with(random.between(0, sentences.length - 1), author.sentence(random))
  },
  add: (author, file, at, random) => void (file[at]!.sentences = [...file[at]!.sentences, author.sentence(random)]),
  cut: (_, file, at) => void (file[at]!.sentences.length > 2 && (file[at]!.sentences = file[at]!.sentences.slice(1))),
  rename: (author, file, at) => void (file[at]!.title = author.titled(numberOf(file[at]!.title), author.name())),
  insert: (author, file, at, random) => addPart(author, file, at, author.sentences(random, 3, 5)),
  append: (author, file, _, random) => addPart(author, file, file.length - 1, author.sentences(random, 3, 5)),
  split(author, file, at) {
    const { sentences } = file[at]!
    if (sentences.length < 4) return
    const half = Math.ceil(sentences.length / 2)
    file[at]!.sentences = sentences.slice(0, half)
    addPart(author, file, at, sentences.slice(half))
  },
  drop(author, file, at) {
    const [dropped] = file.length < 3 ? [] : file.splice(at, 1)
    if (dropped) renumberBehind(author, file, dropped, -1)
  },
}

function readFile(author: Author, file: readonly ManuscriptPart[], withVolumes: boolean) {
  const lines = file.flatMap(({ title, volumeTitle, sentences }, at) => [
    ...(withVolumes && /^第.+卷/.test(volumeTitle) && volumeTitle !== file[at - 1]?.volumeTitle
      ? [volumeTitle, '']
      : []),
    ...[title, '', ...sentences.map((line) => author.typed(line, title)), ''],
  ])
  const { units } = readManuscript(lines.join('\n'), author.kind, '书稿.txt')
  const request = { projectKind: author.kind, projectTitle: '' }
  const payload = buildChapterTextImportPayload(request, '书稿.txt', units)
  const read = payload.chapters.map(({ content }) => sentencesIn(content).join())
  const meant = file.map(({ sentences }) => sentencesIn(sentences.join()).join())
  if (read.join('|') !== meant.join('|'))
    throw new Fault('file-read', `${payload.chapters.map(({ title }) => title)} of ${file.map(({ title }) => title)}`)
  return payload
}

const sharing = (sentences: readonly string[], parts: readonly { sentences: readonly string[] }[]) =>
  parts.filter((part) => part.sentences.some((sentence) => sentences.includes(sentence)))

const sharesHalf = (one: readonly string[], other: readonly string[]) =>
  one.filter((sentence) => other.includes(sentence)).length * 2 >= Math.min(one.length, other.length)

/** `base` has the chapters that the file was made from. */
async function importFile(
  author: Author,
  file: ManuscriptPart[],
  {
    mode,
    withVolumes = false,
    base = [],
  }: { mode: 'copy' | 'overwrite'; withVolumes?: boolean; base?: ManuscriptPart[] },
): Promise<void> {
  const { store } = author
  const before = author.chapters.map((chapter) => ({ ...chapter, sentences: author.textOf(chapter.id) }))
  const payload = readFile(author, file, withVolumes)
  const { lookFor, isRevision, overwriteNote } = useKnownChapters()
  await lookFor(payload)
  author.trail.push(`  the page says: ${overwriteNote.value || 'nothing'}`)
  const ids = await store.importModuleData('chapters', payload, mode)
  await author.save()

  for (const [at, part] of file.entries()) {
    const id = ids[at]!
    const text = await author.read(id)
    if (text.join() !== part.sentences.join())
      throw new Fault('import-text', `${part.title} is not in its chapter: ${text}`)
    const replaced = before.find((chapter) => chapter.id === id)
    const [own, ...others] = sharing(part.sentences, before) as typeof before
    const isAlone = isRevision.value && own && others.length === 0 && sharing(own.sentences, file).length === 1
    // One sentence of many, or two in all, make no chapter known under another name, nor where the page says that the book
    // lacks it.
    const isKnown =
      isAlone &&
      ((own.sentences.length > 2 && sharesHalf(part.sentences, own.sentences)) ||
        !(hasOtherName({ id, ...part }, own) || overwriteNote.value.includes(part.title)))
    if (mode === 'overwrite' && isKnown && id !== own.id)
      throw new Fault(
        'import-elsewhere',
        `${part.title} came to ${replaced?.title ?? 'a new chapter'}, not to ${own.title}`,
      )
    // By their name it is the same chapter, and where one has none, by the number. Others the page must name.
    const isOther = replaced && hasOtherName({ id, ...part }, replaced)
    const isNamed = !isOther || overwriteNote.value.includes(replaced.title)
    if (!own && replaced?.sentences.length && !isNamed && !base.some((each) => each.id === id))
      throw new Fault('import-over-other', `${part.title} took the place of ${replaced.title}`)
    if (replaced && replaced.sentences.join() !== text.join()) author.keep(id)
    author.means(id, text)
  }
  if (new Set(ids).size < ids.length) throw new Fault('import-twice', ids.join())
  const lost = before.find(
    ({ id, sentences }) => sentences.length > 0 && !store.chapters.some((chapter) => chapter.id === id),
  )
  if (lost) throw new Fault('import-lost', lost.title)
  const places = ids.flatMap((id) => before.findIndex((chapter) => chapter.id === id)).filter((place) => place >= 0)
  const isOrdered = places.every((place, at) => at === 0 || places[at - 1]! < place)
  const inBook = author.chapters.filter(({ id }) => ids.includes(id))
  // What else a novel gets is set behind its last chapter, as the page says.
  const isPlaced = mode === 'copy' || author.isDrama || isRevision.value
  if (isPlaced && isOrdered && inBook.map(({ id }) => id).join() !== ids.join())
    throw new Fault('import-order', `${file.map(({ title }) => title)} stands as ${inBook.map(({ title }) => title)}`)

  const once = await portray(author)
  if (mode === 'overwrite') await store.importModuleData('chapters', readFile(author, file, withVolumes), mode)
  else if (findKnownChapters(await store.readBookTexts(), payload.chapters).size < file.length)
    throw new Fault('import-unknown', 'what was appended would be appended again')
  await author.save()
  await expectSame(author, 'import-again', once)
}

/** The outline as it stands, edited elsewhere; before there is one, an outline of the chapters. */
async function importOutline(author: Author, random: Random): Promise<unknown> {
  const { store } = author
  const former = store.outlineItems
  const units = former.length ? former : chaptersOfBook(author.chapters)
  const titles = new Set(units.map(({ title }) => readUnitTitle(title)?.name || title))
  // Of a few names, nobody can say that they are the same plan.
  if (
    units.filter(({ title }) => hasOwnName(title)).length < 4 ||
    titles.size < units.length ||
    store.outlineVolumes.length > 1
  )
    return false
  const file = units.map(({ id, title, summary }) => ({ id, title, plot: plotsIn(summary)[0] ?? author.plot() }))
  const first = numberOf(file[0]!.title) || 1
  if (file.some(({ title }, place) => numberOf(title) !== first + place)) {
    if (!former.length) return false
    // Whose plan has drifted numbers it through.
    for (const [place, unit] of file.entries())
      unit.title = author.titled(first + place, readUnitTitle(unit.title)?.name)
  }
  const at = random.between(0, file.length - 1)
  const edit = random.pick(['rewrite', 'insert', 'drop', 'append', 'nothing'] as const)
  author.trail.push(`  outline: ${edit} at ${at + 1}`)
  const number = (from: number, by: number) => {
    for (const unit of file.slice(from))
      unit.title = author.titled(numberOf(unit.title) + by, readUnitTitle(unit.title)?.name)
  }
  if (edit === 'rewrite') file[at]!.plot = author.plot()
  if (edit === 'drop') file.splice(at, 1)
  if (edit === 'insert' || edit === 'append') {
    const after = edit === 'insert' ? at : file.length - 1
    number(after + 1, 1)
    const title = author.titled(numberOf(file[after]!.title) + 1, author.name())
    file.splice(after + 1, 0, { id: '', title, plot: author.plot() })
  }

  const text = file.map(({ title, plot }) => `${title}\n${plot}又回来了。\n`).join('\n')
  const bring = async () => {
    const request = { projectKind: author.kind, projectTitle: '' }
    const payload = buildOutlineTextImportPayload(request, '大纲.txt', readOutline(text, author.kind))
    await store.importModuleData('outline', payload, 'overwrite')
    await author.save()
  }
  await bring()
  for (const { id, title, plot } of file) {
    const [own, ...others] = store.outlineItems.filter(({ summary }) => summary.includes(plot))
    if (!own || (others.length && hasOwnName(title)))
      throw new Fault('outline-plot', `${title} stands ${own ? 'twice' : 'nowhere'}`)
    const isOwn = former.length ? own.id === id : author.chapter(id || author.chapters[0]!.id).outlineItemId === own.id
    if (id && hasOwnName(title) && !isOwn) throw new Fault('outline-elsewhere', `${title} came to ${own.title}`)
    if (!id && former.some((item) => item.id === own.id && hasOwnName(item.title)))
      throw new Fault('outline-over-other', title)
  }
  const lost = former.find(({ id }) => !store.outlineItems.some((item) => item.id === id))
  if (lost) throw new Fault('outline-lost', lost.title)
  const once = await portray(author)
  await bring()
  await expectSame(author, 'outline-again', once)
}

export const FILE_STEPS: Steps = {
  export: { weight: 1, run: async (author) => (author.exported = exportBook(author)) },
  importRevision: {
    weight: 4,
    moves: 'order',
    async run(author, random) {
      const base = author.exported && random.chance(0.5) ? author.exported : exportBook(author)
      const file = base.map((part) => ({ ...part }))
      if (file.length < 2 || file.some(({ title }) => !numberOf(title))) return false
      const edits = Array.from({ length: random.between(0, 3) }, () => random.pick(Object.keys(EDITS)))
      for (const edit of edits) {
        // Of a file that is mostly new, nobody says that it is a revision.
        if (file.length >= base.length * 1.5 && /insert|split|append/.test(edit)) continue
        const at = random.between(0, file.length - 1)
        EDITS[edit]!(author, file, at, random)
        author.trail.push(`  ${edit} at ${at + 1}`)
      }
      const withVolumes = author.countsPerVolume || (!author.isDrama && random.chance(0.5))
      await importFile(author, file, { mode: 'overwrite', withVolumes, base })
    },
  },
  appendFile: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      const last = Math.max(0, ...author.chapters.map(({ title }) => numberOf(title)))
      const file = Array.from({ length: random.between(1, 3) }, (_, at) => ({
        ...{ title: author.titled(last + 1 + at), volumeTitle: '' },
        sentences: author.sentences(random, 2, 6),
      }))
      await importFile(author, file, { mode: 'copy' })
    },
  },
  importOutline: { weight: 3, moves: 'order', run: importOutline },
}

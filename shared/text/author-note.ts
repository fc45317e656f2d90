import { collapseWhitespace } from './plain-text'

/** Such a heading, with what stands on its line. 作者的话音刚落 is a sentence. */
const HEADING = /\n\s*[（(【[]?作者(?:有话(?:要)?说|的话)\s*(?:[：:）)】\]].*)?(?=\n|$)/g
/** A note above the story has no more than a heading before it. */
const LEAST_STORY = 200
/** Behind more, the story may go on. */
const MOST_LINES = 9

/** A chapter's plain text without what its author says to the readers at the very end, which a long one must show. */
export function withoutAuthorNote(text: string, tellsStory: (text: string) => boolean = () => true): string {
  const story = text.slice(LEAST_STORY).trimEnd()
  const note = [...story.matchAll(HEADING)].find(({ 0: heading, index }) => {
    const rest = story.slice(index + heading.length)
    return rest.split('\n').length <= MOST_LINES + 1 || !tellsStory(heading + rest)
  })
  return text.slice(0, LEAST_STORY) + story.slice(0, note?.index)
}

/** In characters. A small line has room for little more than the plots. */
export const BESIDE_PLAN = 200
/** From the beginning of a sentence on, or of a script's line. */
const ENDING = new RegExp(String.raw`(?:^|[。．！？!?\n]+[”’」』）]*\s*)([^]{1,${BESIDE_PLAN}})$`)

/** How a text ends, to be told beside the plot that it may have left. */
export function endingBeside(text: string): string {
  const story = withoutAuthorNote(text)
  return `（正文结尾：${collapseWhitespace(ENDING.exec(story)?.[1] ?? story.slice(-BESIDE_PLAN))}）`
}

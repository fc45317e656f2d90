// The canvas page of the browser edition, which lists what an episode's canvas was handed.
import { parseStoryboardVideos, wholePromptOf } from './storyboard-videos'

interface CloudCanvasShot {
  title: string
  text: string
}

/** What came from one storyboard. */
interface CloudCanvasStoryboard {
  documentId: string
  shots: CloudCanvasShot[]
}

export interface CloudCanvas {
  chapterTitle: string
  storyboards: CloudCanvasStoryboard[]
  /** The cards that were put on the canvas one by one. */
  nodes: (CloudCanvasShot & { id: string })[]
}

/** Cuts before every "镜头 1：". A text without such marks is one piece, a blank one none. */
export function splitAtShotMarks(text: string): string[] {
  return text.split(/(?=镜头\s*\d+[：:])/).filter((piece) => piece.trim())
}

/** The video segments of an automatic storyboard, else the marked shots of any other text. */
export function storyboardShots(text: string): { shots: CloudCanvasShot[]; warnings: string[] } {
  const { videos, warnings } = parseStoryboardVideos(text)
  if (!videos.length)
    return { shots: splitAtShotMarks(text).map((piece) => ({ title: '', text: piece.trim() })), warnings }
  return { shots: videos.map((video) => ({ title: video.title, text: wholePromptOf(video) })), warnings }
}

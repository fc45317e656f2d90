// A model that makes storyboards, keeps to the script and never words a segment twice alike.
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import { isScene, linesIn, sentencesIn } from '../marks'

const LINES_PER_SEGMENT = 3
const SHOTS = ['站在原地没有动', '慢慢转过身', '握紧了手里的灯', '抬头看向门外', '听见远处的脚步']
const SPEECH = /^([^：△]{2,6})：(.*)$/
const PERSON = /^△?(\S{2})/

const twoDigits = (number: number) => String(number).padStart(2, '0')
const placeOf = (scene: string) => scene.split(' ')[1]!

function writeSegment(video: number, place: string, lines: readonly string[], take: number): string {
  const people = [...new Set(lines.flatMap((line) => SPEECH.exec(line)?.[1] ?? PERSON.exec(line)?.[1] ?? []))]
  // The neighbours are shown the last and the first two shots, so the lines stand there.
  const shotOf = (at: number) => (at < lines.length / 2 ? at : SHOTS.length - lines.length + at)
  const shots = SHOTS.map((filler, shot) => {
    const told = lines.flatMap((line, at) => {
      if (shotOf(at) !== shot) return []
      const [, who, said] = SPEECH.exec(line) ?? []
      return who ? `${who}说：“${said}”` : line.slice(1)
    })
    const time = `${shot * 3}–${shot * 3 + 3}秒`
    return `### 镜头0${shot + 1}（${time}｜近景）\n- ${time}｜${told.join('') || `${people[0] ?? '有人'}${filler}`}${shot ? '' : `，第${take}种拍法`}`
  })
  const head = [`## 视频编号 ${twoDigits(video)}｜${place}`, `场景：${place}`, `人物：${people.join('、') || '无'}`]
  return [...head, ...shots, '←衔接至：留在原位'].join('\n')
}

export function writeStoryboard(context: Partial<ScriptSplitTaskContext>, script: string, take: number): string {
  const target = context.scriptSplitSegmentRepairTarget
  if (target) {
    const { videoNumber, currentSegmentMarkdown, segmentIssues } = target
    const changes = segmentIssues.filter(({ id }) => id.startsWith('script-change'))
    const beside = `${context.scriptSplitSegmentNextHead ?? ''}${context.scriptSplitFocusedPreviousTail ?? ''}`
    // What the neighbours tell already is theirs.
    const quoted = linesIn(changes.map(({ sourceQuote = '' }) => sourceQuote).join('\n'))
    const lines = quoted.filter((line) => !sentencesIn(line).some((mark) => beside.includes(mark)))
    const scene = lines.find(isScene)
    const place = scene ? placeOf(scene) : (/场景：(.*)/.exec(currentSegmentMarkdown)?.[1] ?? '')
    if (!changes.length) return currentSegmentMarkdown.replace(/第\d+种拍法/, `第${take}种拍法`)
    return writeSegment(
      videoNumber,
      place,
      lines.filter((line) => !isScene(line)),
      take,
    )
  }
  const segments: { place: string; lines: string[] }[] = []
  let place = '同前'
  let isOpen = false
  for (const line of linesIn(script)) {
    const last = segments.at(-1)
    if (isScene(line)) place = placeOf(line)
    else if (isOpen && last && last.lines.length < LINES_PER_SEGMENT) last.lines.push(line)
    else segments.push({ place, lines: [line] })
    isOpen = !isScene(line)
  }
  const written = segments.map(({ place, lines }, at) =>
    // What happens one after the other.
    writeSegment(at + 1, place, lines, take).replace(/。(?=[当忽])/g, '。随后，'),
  )
  return ['# 自动分镜', ...written, '## 自检', '- 已核对全部镜头'].join('\n')
}

// How the texts of wandering authors are read.
import { readUnitTitle } from '@shared/text/unit-titles'

export const STEMS = '甲乙丙丁戊己庚辛壬癸'
export const BRANCHES = '子丑寅卯辰巳午未申酉戌亥'
const SENTENCE = new RegExp(`[${STEMS}]{4}`, 'g')
const PLOT = new RegExp(`[${BRANCHES}]{4}`, 'g')
/** The heading of a scene, whatever number its episode has. */
const SCENE = /^\d*(-\d+ \S+ [日夜] [内外])$/

/** Each sentence that was ever written has a mark of its own, and so has each plot. */
export const sentencesIn = (text: string): string[] => text.match(SENTENCE) ?? []
export const plotsIn = (text: string): string[] => text.match(PLOT) ?? []
/** The lines of a text that are its author's. */
export const linesIn = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim().replace(SCENE, '$1'))
    .filter((line) => sentencesIn(line).length > 0 || SCENE.test(line))
export const isScene = (line: string) => SCENE.test(line)
export const markOf = (serial: number, digits: string) =>
  Array.from({ length: 4 }, (_, at) => digits[Math.floor((serial * 37) / digits.length ** at) % digits.length]).join('')

export const numberOf = (title: string) => readUnitTitle(title)?.number ?? 0

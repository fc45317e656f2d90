// `npm run bench [-- <group> …]`: the program against what this machine can do, in one run.

import { availableParallelism, loadavg } from 'node:os'
import { measureArchives } from './archives'
import { measureAssistants } from './assistants'
import { measureCanvasAssets } from './canvas-assets'
import { measureCanvasVideos } from './canvas-videos'
import { measureCloudSync } from './cloud-sync'
import { measureDecomposition } from './decomposition'
import { measureEpisodes } from './episodes'
import { measureFeishu } from './feishu'
import { measureFusion } from './fusion'
import { measureHistory } from './history'
import { measureIpReports } from './ip-reports'
import { measureJobOutputs } from './job-outputs'
import { measureLongLists } from './long-lists'
import { measureLongText } from './long-text'
import { measurePictures } from './pictures'
import { measureProps } from './props'
import { measureProse } from './prose'
import { measureRecords } from './records'
import { measureReferenceLibrary } from './reference-library'
import { measureReview } from './review'
import { measureSearch } from './search'
import { measureSmallSteps } from './small-steps'
import { measureStart } from './start'
import { measureStore } from './store'
import { measureStoryboards } from './storyboards'
import { type Figure, formatTable, isMissed } from './table'
import { measureVideos } from './videos'
import { measureWeb } from './web'
import { measureWriting } from './writing'

const GROUPS: Record<string, () => Promise<Figure[]>> = {
  records: measureRecords,
  feishu: measureFeishu,
  fusion: measureFusion,
  store: measureStore,
  pictures: measurePictures,
  props: measureProps,
  start: measureStart,
  history: measureHistory,
  'small-steps': measureSmallSteps,
  'long-lists': measureLongLists,
  writing: measureWriting,
  assistants: measureAssistants,
  review: measureReview,
  'reference-library': measureReferenceLibrary,
  storyboards: measureStoryboards,
  episodes: measureEpisodes,
  search: measureSearch,
  prose: measureProse,
  archives: measureArchives,
  'cloud-sync': measureCloudSync,
  'canvas-assets': measureCanvasAssets,
  videos: measureVideos,
  'canvas-videos': measureCanvasVideos,
  'job-outputs': measureJobOutputs,
  decomposition: measureDecomposition,
  'long-text': measureLongText,
  'ip-reports': measureIpReports,
  web: measureWeb,
}

// The program is measured as users run it.
process.env.PLOTVANE_FREEZE_RECORDS = '0'

const chosen = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(GROUPS)
const figures: Figure[] = []
for (const name of chosen) {
  const measure = GROUPS[name]
  if (!measure) throw new Error(`There is no group "${name}", only ${Object.keys(GROUPS).join(', ')}`)
  figures.push(...(await measure()))
  console.log(`${name}: measured at load ${loadavg()[0]?.toFixed(1)} on ${availableParallelism()} cores`)
}

const missed = figures.filter(isMissed).length
const targets = figures.filter(({ atMost }) => atMost !== undefined).length
console.log(
  `\n${formatTable(figures)}\n\nTimes are medians unless said otherwise. ${targets - missed} of ${targets} targets met.`,
)
process.exitCode = missed ? 1 : 0

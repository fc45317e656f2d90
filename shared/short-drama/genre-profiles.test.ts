import { expect, it } from 'vitest'
import { resolveDeterministicReport } from './episode-report'
import { GENRE_QUALITY_PROFILES } from './genre-profiles'
import { resolveGenreQualityProfile } from './genre-recognition'
import { GENRE_IDS, type GenreId } from './genre-types'

it.each<[string, GenreId]>([
  ['古今双穿种田', 'two_world_survival_business'],
  ['重生农女发家致富', 'farming_business_family'],
  ['都市婆媳', 'family_ethics'],
  ['霸总追妻火葬场', 'regret_romance'],
  ['职场甜宠', 'sweet_marriage'],
  ['战神归来复仇', 'male_power_fantasy'],
  ['谍战', 'suspense_thriller'],
  ['嫡女重生宅斗', 'court_palace'],
  ['不要写成甜宠，走重生复仇', 'rebirth_revenge'],
  ['仙侠', 'system_fantasy'],
  ['商战', 'workplace_industry'],
  ['都市', 'general_short_drama'],
])('judges the genre %s as %s', (genre, genreId) => {
  expect(resolveGenreQualityProfile({ genre }).genreId).toBe(genreId)
})

it('has a profile for every genre, and no alias that an earlier profile takes away', () => {
  expect(GENRE_QUALITY_PROFILES.map(({ genreId }) => genreId).sort()).toEqual([...GENRE_IDS].sort())
  const shadowed = GENRE_QUALITY_PROFILES.flatMap((profile) =>
    profile.aliases.filter((genre) => resolveGenreQualityProfile({ genre }) !== profile),
  )
  expect(shadowed).toEqual([])
})

it('finds the farming chain in the words of a script, and asks nothing of a love scene', () => {
  const typeFit = (...lines: string[]) =>
    resolveDeterministicReport({}, lines.join('\n'), resolveGenreQualityProfile({ genre: '种田' }))
      .issues.filter(({ category }) => category === 'type-fit')
      .map(({ ref }) => ref)
  const chain = [
    '△ 米缸见底。',
    '青禾（背起竹篓）：后山的橡子，磨了能做豆腐。',
    '△ 集市上，最后一块也卖光了。',
    '△ 青禾把热包子塞给弟弟。',
    '二婶（堵住院门）：那山是族里的。',
    '弟弟（跑进来）：姐，上山的道封路了！',
  ]

  expect(typeFit(...chain)).toEqual([])
  expect(typeFit(...chain.toReversed())).toEqual(['种田经营链路顺序'])
  expect(typeFit('△ 他替她撑伞。', '青禾（脸红）：顺路而已。')).toEqual([])
})

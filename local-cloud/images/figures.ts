// Flat sketches of people, beasts and things, as SVG. A figure stands in a box of 400 × 900, the others in 600 × 600.

export interface Figure {
  /** A robe reaches the ground; trousers go with a tunic or a suit. */
  dress: 'robe' | 'tunic' | 'suit'
  hairdo: 'long' | 'bun' | 'ponytail' | 'short' | 'bob' | 'braids'
  cloth: string
  /** Collar, belt or tie. */
  trim: string
  /**
   * A robe shows it along the sleeves, at the neck and as the sash knot, a tunic at the neck
   * alone, a suit as the shirt front.
   */
  lining: string
  hair: string
  trousers?: string
  /**
   * Left out, face and hands take one default and the neck a slightly darker one; a given colour
   * serves for them all.
   */
  skin?: string
  hasSword?: boolean
  hasBeard?: boolean
}

export interface Beast {
  fur: string
  /**
   * Ears, nose, the mark on the brow, and the ends of the brushes when there are three tails.
   */
  tips: string
  eyes: string
  tails: 1 | 3
}

export type View = 'front' | 'back'

export const FIGURE_BOX = { width: 400, height: 900 }
export const THING_BOX = { width: 600, height: 600 }

const INK = '#2b2723'
const GOLD = '#c9a24e'

const shape = (path: string, fill: string) => `<path d="${path}" fill="${fill}"/>`
const line = (path: string, stroke = INK, width = 2) =>
  `<path d="${path}" fill="none" stroke="${stroke}" stroke-width="${width}"/>`
/**
 * Works because line() sets no opacity of its own and so inherits this one.
 */
const fold = (path: string) => `<g stroke-opacity=".3">${line(path)}</g>`
const oval = (x: number, y: number, rx: number, ry: number, fill: string) =>
  `<ellipse cx="${x}" cy="${y}" rx="${rx}" ry="${ry}" fill="${fill}"/>`
const mirrored = (svg: string) => `<g transform="scale(-1 1)">${svg}</g>`
/**
 * Takes the right half, at positive x, and adds its mirror image. The left copy is painted second
 * and lies on top where the two meet.
 */
const pair = (svg: string) => svg + mirrored(svg)

/** Everything is drawn around x = 0. */
function outlined(width: number, ground: number, parts: (string | false | undefined)[]): string {
  // Moves x = 0 to the middle of the box: by 200 for a figure, whose shadow reaches 144 to either
  // side. SVG paints the parts in their order, so a later one covers an earlier one. The filter
  // drops what a condition has left false, undefined or empty.
  return `<g transform="translate(${width / 2} 0)"><g fill-opacity=".08">${oval(0, ground, width * 0.36, 13, INK)}</g>
    <g stroke="${INK}" stroke-width="2" stroke-linejoin="round" stroke-linecap="round">${parts.filter(Boolean).join('')}</g></g>`
}

/** What hangs down behind the neck. */
const HAIR_FALLS: Record<Figure['hairdo'], string> = {
  long: 'M-44 110Q-66 230-56 400Q0 440 56 400Q66 230 44 110Z',
  ponytail: 'M-8 50Q60 10 78 110Q92 220 58 330Q44 230 30 120Z',
  bob: 'M-46 104Q-62 170-42 190H42Q62 170 46 104Z',
  bun: '',
  short: '',
  braids: '',
}

function head({ hairdo, hair, trim, skin = '#f3dcc6', hasBeard }: Figure, view: View): string {
  // Runs from x = -44 to 46 and is painted before the bun, 30 wide either way, which hides its
  // middle and lets the ends stick out.
  const pin = line('M-44 52L46 32', GOLD, 5) + oval(48, 32, 6, 6, trim)
  const knot = {
    bun: pin + oval(0, 46, 30, 26, hair),
    long: oval(0, 50, 16, 18, hair) + shape('M-13 66L-10 48H10L13 66Z', GOLD),
    ponytail: oval(4, 58, 13, 10, trim),
  }
  // The comparisons narrow hairdo to the keys of knot; the other hairdos put nothing on top of the
  // head.
  const top = hairdo === 'bun' || hairdo === 'long' || hairdo === 'ponytail' ? knot[hairdo] : ''
  if (view === 'back')
    return top + oval(0, 114, 47, 54, hair) + fold('M0 66V160M-18 72Q-30 116-18 158M18 72Q30 116 18 158')
  const fringe = hairdo === 'short' ? 'Q-40 96-16 88Q10 106 40 100' : 'Q-30 112 0 82Q30 112 42 124'
  // Seven links from y = 156 to 300. They lie 24 apart but are 30 high, so they overlap, and they
  // narrow from 11 to 8 either way.
  const braid = [0, 1, 2, 3, 4, 5, 6].map((link) => oval(44 + link, 156 + link * 24, 11 - link / 2, 15, hair)).join('')
  return [
    top,
    shape('M-40 110Q-42 160 0 178Q42 160 40 110Q0 60-40 110Z', skin),
    shape(`M-42 124${fringe}L45 126Q56 60 0 60Q-56 60-45 126Z`, hair),
    pair(line('M9 118Q18 113 28 117', hair, 2.5) + line('M10 130Q19 124 28 129') + oval(19, 130, 2, 2.5, INK)),
    fold('M1 134L-2 147H2'),
    hasBeard
      ? shape('M-22 158Q0 146 22 158Q20 220 0 256Q-20 220-22 158Z', hair)
      : line('M-7 159Q0 162 7 159', '#b4574b', 3),
    hairdo === 'braids' ? pair(braid) : '',
  ].join('')
}

/**
 * Painted in layers: the skirt hides all but the toes, the sleeves cover the wrists, and the belt,
 * from 346 to 388, hides the seam where the bodice ends at 372 over the skirt. The hem band
 * repeats the lower curve of the skirt, so the two must change together.
 */
function robe({ cloth, trim, lining, skin = '#f3dcc6' }: Figure): string {
  return [
    pair(oval(26, 864, 22, 10, INK)),
    shape('M-48 360Q-78 620-112 852Q0 874 112 852Q78 620 48 360Z', cloth),
    shape('M-108 826Q0 848 108 826L112 852Q0 874-112 852Z', trim),
    fold('M-24 400Q-40 620-56 826M28 400Q44 620 60 826'),
    pair(oval(122, 506, 13, 22, skin) + shape('M62 204Q98 216 112 330L156 486Q166 620 112 690Q72 560 58 330Z', cloth)),
    pair(shape('M150 464L156 486Q166 620 112 690L106 668Q150 590 150 464Z', lining) + fold('M86 300Q96 480 120 600')),
    shape('M-18 186L-68 208L-48 372H48L68 208L18 186Z', cloth),
    shape('M-50 346H50V388H-50Z', trim),
  ].join('')
}

function coat({ dress, cloth, trim, trousers = cloth, skin = '#f3dcc6' }: Figure): string {
  const isTunic = dress === 'tunic'
  // Painted over the trouser legs, which end at 846: a tunic's boots rise to 740, a suit's shoes
  // only to 840.
  const boot = isTunic ? 'M16 740H54L52 842L74 862V870H16Z' : 'M14 840H54L74 860V870H14Z'
  return [
    pair(shape('M0 440H62L56 846H14L0 540Z', trousers) + fold('M34 540V830') + shape(boot, INK)),
    pair(oval(97, 510, 12, 24, skin) + shape('M64 206Q92 212 98 290L114 488H82L58 300Z', cloth)),
    isTunic ? pair(shape('M76 430H109L114 488H82Z', trim)) : '',
    shape(
      `M-18 186L-70 208L-52 370${isTunic ? 'L-84 620Q0 640 84 620' : 'L-68 496Q0 510 68 496'}L52 370L70 208L18 186Z`,
      cloth,
    ),
    isTunic ? fold('M0 386V628') + shape('M-54 352H54V386H-54Z', trim) : '',
  ].join('')
}

function collar({ dress, cloth, trim, lining }: Figure): string {
  if (dress === 'suit') {
    // Painted after shirt and tie, so that the lapels cover the tie's edges.
    const lapel = shape('M20 186L44 226L34 236L42 248L0 340Z', cloth) + fold('M26 440H56')
    return (
      shape('M-20 186L0 204L20 186L0 340Z', lining) +
      shape('M-6 204H6L9 290L0 330L-9 290Z', trim) +
      pair(lapel) +
      line('M0 340V502')
    )
  }
  const sash = dress === 'robe' ? pair(shape('M3 388H16L26 640L8 628Z', trim)) + oval(0, 367, 11, 11, lining) : ''
  // Not a pair(), since the two differ in length: the second crosses over the first and runs down
  // to the belt at 346.
  const bands = shape('M-18 184L-30 192L4 262L16 246Z', trim) + shape('M18 184L31 192L-30 346H-47Z', trim)
  return shape('M-17 186L0 212L17 186L0 236Z', lining) + bands + sash
}

export function drawFigure(figure: Figure, view: View = 'front'): string {
  const isFront = view === 'front'
  // Painted first from the front, so that the body hides it, and after the clothes from the back,
  // so that it hides them.
  const fall = shape(HAIR_FALLS[figure.hairdo], figure.hair)
  const sword = `<g transform="rotate(-14)">${shape('M-66 440H-52V800L-59 812L-66 800Z', '#4b5f63')}
    ${shape('M-64 366H-54V432H-64Z', INK)}${shape('M-80 430H-38V442H-80Z', GOLD)}</g>`
  return outlined(FIGURE_BOX.width, 868, [
    isFront && fall,
    figure.dress === 'robe' ? robe(figure) : coat(figure),
    shape('M-16 150V186L0 212L16 186V150Z', figure.skin ?? '#ecd0b8'),
    isFront ? collar(figure) : shape('M-20 182H20L28 194L0 216L-28 194Z', figure.trim) + fall,
    figure.hasSword && (isFront ? sword : mirrored(sword)),
    head(figure, view),
  ])
}

export function drawBeast({ fur, tips, eyes, tails }: Beast, view: View = 'front'): string {
  // The root is at 0 0 and the tip at y = -340, so that the rotation below swings the brush around
  // its root.
  const brush =
    shape('M0 0Q-92-170 0-340Q92-170 0 0Z', fur) + shape('M0-340Q-34-276-42-226Q0-256 42-226Q34-276 0-340Z', tips)
  const tail =
    tails === 1
      ? line('M80 530Q220 520 190 380Q176 310 216 296', fur, 26)
      : [-52, 30, 58].map((angle) => `<g transform="translate(0 520) rotate(${angle})">${brush}</g>`).join('')
  const face = [
    shape('M-36 290Q0 400 36 290Z', tails === 1 ? '#f4efe6' : fur),
    pair(shape('M8 400L12 530Q0 552 30 552Q56 552 44 526L56 400', fur)),
  ]
  const features = pair(shape('M22 212Q40 188 62 196Q50 220 22 212Z', eyes) + oval(41, 205, 2, 8, INK))
  const isFront = view === 'front'
  // Seen from behind, the tail moves from first to last and so lies over the body.
  return outlined(THING_BOX.width, 552, [
    isFront && tail,
    shape('M-56 260Q-84 370-112 450Q-136 550-70 550H70Q136 550 112 450Q84 370 56 260Z', fur),
    isFront && face.join(''),
    pair(shape('M22 146L88 60Q104 130 82 184Z', fur) + shape('M48 144L82 92Q88 130 78 162Z', tips)),
    shape('M0 134Q80 134 104 226Q56 272 0 290Q-56 272-104 226Q-80 134 0 134Z', fur),
    isFront ? features + shape('M-10 254H10L0 266Z', tips) + shape('M0 160L7 174L0 188L-7 174Z', tips) : tail,
  ])
}

/** A vase, a lantern or a bell. */
export function drawObject(variant: number, colour: string, trim: string): string {
  const objects = [
    [
      shape(
        'M-52 70H52Q30 110 34 170Q150 230 132 340Q116 470 70 550H-70Q-116 470-132 340Q-150 230-34 170Q-30 110-52 70Z',
        colour,
      ),
      shape('M-128 280Q0 316 128 280L133 320Q0 356-133 320Z', trim),
      fold('M-34 170Q0 184 34 170M-84 520Q0 540 84 520'),
    ],
    [
      line('M0 40V110', INK, 4),
      oval(0, 270, 170, 146, colour),
      pair(fold('M20 126Q110 270 20 414M50 130Q210 270 50 410')),
      shape('M-62 106H62V136H-62ZM-62 404H62V434H-62Z', trim),
      shape('M-4 434H4L22 548H-22Z', colour),
    ],
    [
      line('M-34 150Q-50 60 0 60Q50 60 34 150', trim, 16),
      oval(0, 510, 30, 36, trim),
      shape('M-70 140H70Q112 160 116 330Q120 430 170 480Q0 520-170 480Q-120 430-116 330Q-112 160-70 140Z', colour),
      shape('M-115 300Q0 326 115 300L117 340Q0 366-117 340Z', trim),
      [-60, 0, 60].map((x) => oval(x, 230, 11, 11, trim)).join(''),
    ],
  ]
  // Takes whole numbers from 0 up: 4 gives 4 % 3 = 1, the lantern. A negative one would find no
  // entry.
  return outlined(THING_BOX.width, 552, objects[variant % objects.length]!)
}

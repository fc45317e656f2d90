/*
 * Drives the annotation editor with pointer events and checks the marks that result. `openEditor`
 * builds a stub layer on which one client pixel is one percent of the image, and its `drag` runs a
 * whole gesture from press to release. The canvas is null, so nothing is painted and only the
 * state is tested. The cases cover grabbing and moving, the history of each image, labels and the
 * grab tolerance.
 */
import type { AnnotationMark } from '@shared/images/annotations'
import { expect, it, onTestFinished } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { grabTolerance } from './geometry'
import { useAnnotation } from './use-annotation'

type At = readonly [x: number, y: number]

/** The editor over an image of 100 × 100 pixels, and a pointer in its percents. */
function openEditor() {
  const layer = document.createElement('div')
  // These are getters without setters on the prototype, so plain assignment would throw. A side of
  // 1000 gives a tolerance of 12 / 1000 = 0.012, little more than one percent.
  Object.defineProperties(layer, { clientWidth: { value: 1000 }, clientHeight: { value: 1000 } })
  Object.assign(layer, {
    getBoundingClientRect: () => new DOMRect(0, 0, 100, 100),
    setPointerCapture() {},
    hasPointerCapture: () => false,
  })
  // The composable sets up watchers outside a component, so a scope has to hold them and stop them
  // after the test.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const key = shallowRef('a')
  const editor = scope.run(() => useAnnotation(shallowRef(layer), shallowRef(null), () => key.value))!
  const event = (type: string, [clientX, clientY]: At) =>
    new PointerEvent(type, { clientX, clientY, pointerId: 1, pointerType: 'mouse' })
  function drag(from: At, ...path: At[]) {
    editor.startDrawing(event('pointerdown', from))
    for (const at of path) editor.continueDrawing(event('pointermove', at))
    editor.finishDrawing(event('pointerup', path.at(-1) ?? from))
  }
  // Rounding to whole percents removes floating-point remainders, so that exact comparison works.
  const points = (index = 0) =>
    editor.marks[index]?.points.map(({ x, y }) => [Math.round(x * 100), Math.round(y * 100)])
  return { editor, drag, points, key }
}

// Each row has the tool, the path that draws, the path that drags and the points expected. The
// second path starts on the mark, so it grabs instead of drawing, and one mark remains. In the
// second row the pointer at -50 squeezes the rectangle to 0–10 percent across; back at 40 it is
// 30–50, full width again, because each move starts from the mark as pressed.
it.each<[AnnotationMark['tool'], At[], At[], number[][]]>([
  // By its corner, past the opposite one, which stays.
  [
    'rectangle',
    [
      [20, 20],
      [40, 40],
    ],
    [
      [20, 20],
      [60, 70],
    ],
    [
      [40, 40],
      [60, 70],
    ],
  ],
  // By its inside, against the edge and back.
  [
    'rectangle',
    [
      [20, 20],
      [40, 40],
    ],
    [
      [30, 30],
      [-50, 30],
      [40, 30],
    ],
    [
      [30, 20],
      [50, 40],
    ],
  ],
  [
    'arrow',
    [
      [20, 20],
      [40, 40],
    ],
    [
      [40, 40],
      [90, 10],
    ],
    [
      [20, 20],
      [90, 10],
    ],
  ],
  [
    'arrow',
    [
      [20, 20],
      [40, 40],
    ],
    [
      [20, 20],
      [90, 10],
    ],
    [
      [90, 10],
      [40, 40],
    ],
  ],
  [
    'pen',
    [[20, 20]],
    [
      [20, 20],
      [30, 30],
    ],
    [[30, 30]],
  ],
])('takes a %s from %j along %j', (tool, drawn, dragged, expected) => {
  const { editor, drag, points } = openEditor()
  editor.setTool(tool)
  drag(...(drawn as [At]))
  drag(...(dragged as [At]))
  expect([editor.marks.length, points()]).toEqual([1, expected])
})

it('keeps a history for each image, and grabs the mark on top', () => {
  const { editor, drag, points, key } = openEditor()
  editor.setTool('arrow')
  for (const y of [10, 50, 90]) drag([10, y], [90, y])
  // Clearing puts all three arrows on the undone list, the one at 90 last, so a single redo brings
  // back just that one.
  editor.clearMarks()
  editor.redo()
  expect([editor.marks.length, points()]).toEqual([
    1,
    [
      [10, 90],
      [90, 90],
    ],
  ])
  // Drawing empties only the undone list of image b. Image a still has the arrows at 10 and 50 to
  // redo, and the next redo there returns the one at 50.
  key.value = 'b'
  drag([0, 0], [10, 10])
  key.value = 'a'
  editor.redo()
  editor.setTool('select')
  drag([50, 50], [50, 60])
  expect([points(0), points(1)]).toEqual([
    [
      [10, 90],
      [90, 90],
    ],
    [
      [10, 60],
      [90, 60],
    ],
  ])
  // Undo takes away the moved arrow itself; it does not step back the move.
  editor.undo()
  expect(editor.marks.length).toBe(1)
})

it('writes a label where the author pressed, but no empty one', () => {
  const { editor, drag } = openEditor()
  editor.setTool('text')
  drag([30, 40])
  // The blank label is refused but the position is kept, so the next label still lands where the
  // press was. Its outer spaces are trimmed.
  editor.label = '  '
  editor.addText()
  editor.label = ' 门口 '
  editor.addText()
  expect(editor.marks).toEqual([{ tool: 'text', text: '门口', color: '#ff3b30', points: [{ x: 0.3, y: 0.4 }] }])
})

it('grabs within 12 pixels, within limits', () => {
  // 12 / 300 is 0.04; 12 / 1200 is 0.01 and is raised to 0.012; 12 / 150 is 0.08 and is lowered to
  // 0.05. The longer side counts.
  expect([grabTolerance(300, 200), grabTolerance(1200, 800), grabTolerance(150, 100)]).toEqual([0.04, 0.012, 0.05])
})

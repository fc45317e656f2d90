import { storyboard } from './orders/browser'
import { assistant, longText } from './orders/reading'
import { ANSWERS_PAGE, row, testRows } from './orders/table'

testRows({
  'an answer of the assistant': row(() => assistant, ANSWERS_PAGE),
  // A job that was cut off waits for the author, who alone may pay for the same part again.
  'a reading of a whole book': row(() => longText, {
    ...ANSWERS_PAGE,
    'the deletion of the record': 'deletes, made, charged 1',
  }),
  // Its backend goes on without the page, but not without the process that makes it.
  'a storyboard in a browser': row(() => storyboard, {
    ...ANSWERS_PAGE,
    'a quit': 'made, charged 1',
    'a killed browser': 'made, charged 1',
    'another account': 'made, charged 1',
  }),
})

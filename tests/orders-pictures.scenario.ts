import { pictureOfOwnModel } from './orders/own-cloud'
import { recordPicture, retouch, voice } from './orders/studio'
import { COMES_ONCE, FOUND_AGAIN, row, testRows } from './orders/table'

testRows({
  'a picture of a prop': row(() => recordPicture, FOUND_AGAIN),
  'a picture of the author’s own model': row(() => pictureOfOwnModel, {
    ...FOUND_AGAIN,
    // Between the model and the local cloud, which cannot ask for it again.
    'a connection lost after it has arrived': 'told, charged 1',
  }),
  'a retouch': row(() => retouch, COMES_ONCE),
  'the voice of a character': row(() => voice, COMES_ONCE),
})

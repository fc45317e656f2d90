import { recordPicture, retouch, voice } from './orders/studio'
import { COMES_ONCE, FOUND_AGAIN, row, testRows } from './orders/table'

testRows({
  'a picture of a prop': row(() => recordPicture, FOUND_AGAIN),
  'a retouch': row(() => retouch, COMES_ONCE),
  'the voice of a character': row(() => voice, COMES_ONCE),
})

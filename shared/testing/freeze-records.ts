import { freezeRecordsFromNowOn } from '@shared/values'

freezeRecordsFromNowOn()

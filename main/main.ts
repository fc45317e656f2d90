// The entry of the host process.
import { runHost } from './run-host'

void runHost()

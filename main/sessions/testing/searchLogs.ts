// Searches the logs in a folder. A test runs this in its own process with little memory.
import { searchSessions } from '../search/sessionSearch';

const [, , sessionsRoot, query = ''] = process.argv;
// The second search finds some of the logs in memory.
await searchSessions(query, 5, { sessionsRoot, metas: [] });
const { hits } = await searchSessions(query, 5, { sessionsRoot, metas: [] });
console.log(JSON.stringify(hits));

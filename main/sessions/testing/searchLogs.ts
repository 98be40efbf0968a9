// Searches the logs in a folder. A test runs this in its own process with little memory.
import { searchSessions } from '../search/sessionSearch';

const [, , sessionsRoot, query = ''] = process.argv;
// During the second search, some of them are in memory.
await searchSessions(query, 5, { sessionsRoot, metas: [] });
const { hits } = await searchSessions(query, 5, { sessionsRoot, metas: [] });
console.log(JSON.stringify(hits));

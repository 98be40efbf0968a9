// Run as a process of its own by a test, which gives it little memory: searches the logs in a folder.
import { searchSessions } from '../search/sessionSearch';

const [, , sessionsRoot, query = ''] = process.argv;
// The second time some of them are in memory.
await searchSessions(query, 5, { sessionsRoot, metas: [] });
const { hits } = await searchSessions(query, 5, { sessionsRoot, metas: [] });
console.log(JSON.stringify(hits));

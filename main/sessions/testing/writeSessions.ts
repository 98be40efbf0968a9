// Writes one session again and again, and reports how many of its prompts are on disk. A test runs this in its own
// process and kills it.
import path from 'node:path';
import { ProjectStore } from '../projectStore';
import { SessionStore } from '../sessionStore';

const sessionsDir = process.argv[2]!;
const store = new SessionStore(sessionsDir, new ProjectStore(path.join(sessionsDir, '..', 'projects.json')));
const session = store.create({ scope: 'chat' });
await store.save(session);
for (let count = 0; ; count++) {
  const prompt = { role: 'user' as const, content: 'A prompt that must not be lost. '.repeat(400) };
  await store.savePreservingVolatile({ ...session, messages: [prompt] }, { baselineMessageCount: count });
  process.send?.({ id: session.id, count: count + 1 });
}

// The limit in vitest.config.ts is for what `expect.poll` waits for. This one is for what Testing Library waits for.
import { configure } from '@testing-library/react';

configure({ asyncUtilTimeout: 60_000 });

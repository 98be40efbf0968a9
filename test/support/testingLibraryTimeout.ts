// The timeout in vitest.config.ts applies to `expect.poll`. This one applies to Testing Library.
import { configure } from '@testing-library/react';

configure({ asyncUtilTimeout: 60_000 });

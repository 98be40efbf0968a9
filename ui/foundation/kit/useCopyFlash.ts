// Copies text and briefly shows that it worked. If several copies overlap, only the latest one counts.
import { useCallback, useEffect, useRef, useState } from 'react';
import { announce } from './StatusRegion';

export const CHECK_RESET_MS = 1500;

export function useCopyFlash() {
  const [copied, setCopied] = useState(false);
  const [hasCopied, setHasCopied] = useState(false);
  const attempts = useRef(0);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => () => clearTimeout(timer.current), []);

  const runAndFlash = useCallback(async (write: () => Promise<unknown>): Promise<void> => {
    const attempt = ++attempts.current;
    const succeeded = await write().then(
      () => true,
      () => false,
    );
    if (attempt !== attempts.current) return;
    setCopied(succeeded);
    if (!succeeded) return;
    setHasCopied(true);
    announce('Copied');
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), CHECK_RESET_MS);
  }, []);

  const writeAndFlash = useCallback(
    (text: string): Promise<void> => runAndFlash(async () => navigator.clipboard.writeText(text)),
    [runAndFlash],
  );

  return { copied, hasCopied, writeAndFlash, runAndFlash };
}

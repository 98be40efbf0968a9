// The address field of a browser tab.
import { useEffect, useRef, useState, type FormEvent } from 'react';
import type { BrowserNavState } from '@/shared/types/browserViews';
import { normalizeUrl } from '@/shared/utils/externalUrl';
import { showToast } from '@/ui/foundation/toast';

interface BrowserUrlFieldProps {
  nav: BrowserNavState | null;
  /** The address of the tab's last page, which is shown until the view reports an address. */
  remembered: string | undefined;
  /** A new object each time the field should receive the focus, so that the user can type the tab's first address. */
  awaited?: object;
  onSubmit(text: string): void;
}

export function BrowserUrlField({ nav, remembered = '', awaited, onSubmit }: BrowserUrlFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  /**
   * Shown instead of the page's address: what the user has typed, or what the field contained when it received the
   * focus.
   */
  const [draft, setDraft] = useState<{ text: string; isTyped: boolean } | null>(null);
  const [isEditing, setEditing] = useState(false);
  const text = draft?.text ?? (nav?.url || remembered);

  const [shown, setShown] = useState(nav);
  if (shown !== nav) {
    setShown(nav);
    if (nav?.url && !isEditing) setDraft(null);
  }

  useEffect(() => {
    if (awaited) field.current?.focus();
  }, [awaited]);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!text) return;
    if (!URL.canParse(normalizeUrl(text))) return showToast('error', "That isn't a web address.");
    onSubmit(text);
  };

  return (
    <form onSubmit={submit} className="min-w-0 flex-1">
      <input
        ref={field}
        value={text}
        onChange={(event) => {
          setEditing(true);
          setDraft({ text: event.target.value, isTyped: true });
        }}
        onFocus={(event) => {
          setEditing(true);
          setDraft({ text, isTyped: draft?.isTyped ?? false });
          event.target.select();
        }}
        onBlur={() => {
          setEditing(false);
          if (!draft?.isTyped) setDraft(null);
        }}
        placeholder="Enter URL (e.g. http://localhost:3000)"
        aria-label="Browser URL"
        autoComplete="off"
        spellCheck={false}
        className="h-6 w-full rounded-md border border-transparent bg-hover px-2 text-xs text-ellipsis transition-colors outline-none placeholder:text-muted-foreground hover:border-border-emphasis focus:border-accent focus:bg-surface"
      />
    </form>
  );
}

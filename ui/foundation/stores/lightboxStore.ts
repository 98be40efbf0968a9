// What the lightbox shows: the images of one message, or a diagram.
import { create } from 'zustand';
import type { FileAttachment } from '@/shared/types/attachment';
import { attachmentDisplayName, attachmentImageSrc, renderableImages } from '@/shared/utils/attachments';

export interface LightboxItem {
  id: string;
  title: string;
  alt: string;
  /** SVG markup is inserted into the page as it is, so the caller must sanitise it first. */
  source: { kind: 'raster'; src: string } | { kind: 'svg'; svg: string };
}

/** A dialog of limited size, or nearly the whole window. */
export type LightboxLayout = 'framed' | 'viewport';

export interface LightboxSession {
  items: readonly LightboxItem[];
  index: number;
  layout: LightboxLayout;
}

interface LightboxState {
  /** Null while the lightbox is closed. */
  session: LightboxSession | null;
  open(items: readonly LightboxItem[], index?: number, layout?: LightboxLayout): void;
  close(): void;
  /** Wraps around at both ends. */
  navigate(delta: number): void;
  show(index: number): void;
}

const within = (items: readonly LightboxItem[], index: number) => Math.min(Math.max(index, 0), items.length - 1);

export const useLightboxStore = create<LightboxState>()((set, get) => ({
  session: null,
  open: (items, index = 0, layout = 'framed') =>
    set({ session: items.length > 0 ? { items, index: within(items, index), layout } : null }),
  close: () => set({ session: null }),
  navigate(delta) {
    const { session, show } = get();
    const count = session?.items.length ?? 0;
    if (session && count > 1) show((((session.index + delta) % count) + count) % count);
  },
  show(index) {
    const { session } = get();
    if (session) set({ session: { ...session, index: within(session.items, index) } });
  },
}));

export function toLightboxItems(
  attachments: readonly FileAttachment[],
  displayedAttachments: readonly FileAttachment[],
): LightboxItem[] {
  return attachments.flatMap((attachment) => {
    const src = attachmentImageSrc(attachment);
    const title = attachmentDisplayName(attachment, displayedAttachments);
    return src ? [{ id: attachment.path, title, alt: title, source: { kind: 'raster', src } }] : [];
  });
}

export function openLightboxAtAttachment(images: readonly FileAttachment[], attachment: FileAttachment): void {
  const renderable = renderableImages(images);
  const index = renderable.indexOf(attachment);
  if (index >= 0) useLightboxStore.getState().open(toLightboxItems(renderable, images), index, 'framed');
}

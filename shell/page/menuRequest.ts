// Describes what is under the pointer when the user opens a context menu, both in the window's page and in embedded
// views.
import type { ContextMenuRequest } from '../contract';

export function linkAt(event: MouseEvent): HTMLAnchorElement | undefined {
  return event
    .composedPath()
    .find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement && node.href !== '');
}

type Field = HTMLInputElement | HTMLTextAreaElement;

const INPUTS_WITHOUT_TEXT = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit'];

const isField = (node: EventTarget | null): node is Field =>
  node instanceof HTMLTextAreaElement || (node instanceof HTMLInputElement && !INPUTS_WITHOUT_TEXT.includes(node.type));

export const isEditable = (node: EventTarget | null): boolean =>
  isField(node) || (node instanceof HTMLElement && node.isContentEditable);

function selectedText(field: Field | undefined): string {
  if (!field) return String(getSelection() ?? '');
  return field.type === 'password' ? '' : field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
}

export function describeMenuRequest(event: PointerEvent): ContextMenuRequest {
  const target = event.composedPath()[0] ?? null;
  const field = isField(target) ? target : undefined;
  const selectionText = selectedText(field);
  const canChange = isEditable(target) && !field?.readOnly && !field?.disabled;
  const kinds: Record<string, ContextMenuRequest['inputKind']> = { mouse: 'mouse', touch: 'touch', pen: 'pen' };
  return {
    x: event.clientX,
    y: event.clientY,
    isEditable: isEditable(target),
    editFlags: {
      canCut: canChange && selectionText !== '',
      canCopy: selectionText !== '',
      canPaste: canChange,
      canSelectAll: field?.value !== '',
    },
    selectionText,
    linkUrl: linkAt(event)?.href ?? '',
    pageUrl: location.href,
    inputKind: kinds[event.pointerType] ?? 'keyboard',
  };
}

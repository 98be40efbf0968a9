// The editor node behind every chip in a prompt. Wherever text is measured or reported, the node counts as its payload.
// Otherwise it is a single object that can't be split.
import {
  $applyNodeReplacement,
  createCommand,
  DecoratorNode,
  type DOMExportOutput,
  type LexicalEditor,
  type LexicalNode,
  type NodeKey,
  type SerializedLexicalNode,
} from 'lexical';
import type { ReactNode } from 'react';
import { z } from 'zod';
import { currentPath } from '@/ui/foundation/session/draftAttachments';
import { FileIslandChip, ImageRefChip } from './attachmentChips';
import { InlineObjectChip } from './InlineObjectChip';

const INLINE_OBJECT_TYPE = 'inline-object';
/** A reference to an attached image. */
export const IMAGE_REF_OBJECT_TYPE = 'image-ref';
/** An attached file that isn't an image. It adds nothing to the text. */
export const FILE_ISLAND_OBJECT_TYPE = 'file-island';

const inlineObjectDataSchema = z.object({
  objectType: z.enum(['command', 'file', IMAGE_REF_OBJECT_TYPE, FILE_ISLAND_OBJECT_TYPE]),
  /** The text that the chip represents. */
  payload: z.string(),
  displayLabel: z.string().optional(),
  /** A key into the chip icons. */
  icon: z.string().optional(),
  ariaLabel: z.string().optional(),
  /** The path of the chip's attachment. */
  attachmentId: z.string().optional(),
});
type InlineObjectData = z.infer<typeof inlineObjectDataSchema>;

export interface InlineObjectActivation extends Pick<InlineObjectData, 'objectType' | 'payload'> {
  nodeKey: NodeKey;
}

/** Sent when a chip is clicked, or when Enter or Space is pressed on it. */
export const OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND = createCommand<InlineObjectActivation>(
  'OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND',
);

export class InlineObjectNode extends DecoratorNode<ReactNode> {
  /** Shared between versions of the node, so it must be replaced and never modified. */
  __data: Readonly<InlineObjectData>;

  static override getType(): string {
    return INLINE_OBJECT_TYPE;
  }

  static override clone(node: InlineObjectNode): InlineObjectNode {
    return new InlineObjectNode(node.__data, node.__key);
  }

  static override importJSON(json: unknown): InlineObjectNode {
    return $createInlineObjectNode(inlineObjectDataSchema.parse(json));
  }

  constructor(data: InlineObjectData, key?: NodeKey) {
    super(key);
    this.__data = data;
  }

  override exportJSON(): SerializedLexicalNode & InlineObjectData {
    return { type: INLINE_OBJECT_TYPE, version: 1, ...this.getLatest().__data };
  }

  override exportDOM(): DOMExportOutput {
    return { element: Object.assign(document.createElement('span'), { textContent: this.getPayload() }) };
  }

  override createDOM(): HTMLElement {
    return document.createElement('span');
  }

  override updateDOM(): boolean {
    return false;
  }

  override getTextContent(): string {
    return this.getPayload();
  }

  getObjectType(): InlineObjectData['objectType'] {
    return this.getLatest().__data.objectType;
  }

  getPayload(): string {
    return this.getLatest().__data.payload;
  }

  getAttachmentId(): string | undefined {
    const { attachmentId } = this.getLatest().__data;
    return attachmentId && currentPath(attachmentId);
  }

  setPayload(payload: string): void {
    const node = this.getWritable();
    node.__data = { ...node.__data, payload };
  }

  setAttachmentId(attachmentId: string): void {
    const node = this.getWritable();
    node.__data = { ...node.__data, attachmentId };
  }

  override decorate(editor: LexicalEditor): ReactNode {
    const { attachmentId, ...chip } = this.__data;
    const { objectType, payload, displayLabel } = chip;
    const nodeKey = this.__key;
    if (objectType === IMAGE_REF_OBJECT_TYPE) return <ImageRefChip nodeKey={nodeKey} tag={payload} />;
    if (objectType === FILE_ISLAND_OBJECT_TYPE) {
      return <FileIslandChip nodeKey={nodeKey} attachmentId={attachmentId} displayLabel={displayLabel} />;
    }
    const activate = () =>
      editor.dispatchCommand(OPEN_INLINE_OBJECT_REPLACEMENT_COMMAND, { nodeKey, objectType, payload });
    return <InlineObjectChip nodeKey={nodeKey} {...chip} onClick={activate} />;
  }
}

export const $createInlineObjectNode = (data: InlineObjectData): InlineObjectNode =>
  $applyNodeReplacement(new InlineObjectNode(data));

export const $isInlineObjectNode = (node: LexicalNode | null | undefined): node is InlineObjectNode =>
  node instanceof InlineObjectNode;

export const $isCommandChip = (node: LexicalNode | null): node is InlineObjectNode =>
  $isInlineObjectNode(node) && node.getObjectType() === 'command';

// The menu in a diagram's corner, for copying the diagram as source, SVG or PNG.
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { CopyCheckIconStack } from '@/ui/foundation/kit/CopyIconButton';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useCopyFlash } from '@/ui/foundation/kit/useCopyFlash';
import { rasterizeSvgToPng } from './svg';
import { readThemeBackground } from './themeTokens';

/**
 * Offers one diagram for copying in three forms. Source and SVG are passed on as the strings the
 * component already has, while the PNG is made only when its item is chosen: copyPng rasterizes
 * the SVG and hands the result to the IPC layer. All three go through the same useCopyFlash, so
 * whichever was used, the trigger's icon shows the outcome.
 */
const PNG_SCALE = 2;

async function copyPng(svg: string): Promise<void> {
  try {
    // The background is read at each copy, not once when the module loads, so a change of theme in
    // between is taken into account.
    await ipc.copyPng(await rasterizeSvgToPng(svg, { scale: PNG_SCALE, background: readThemeBackground() }));
  } catch (error) {
    console.error('[mermaid] mermaid copy-png failed', loggableError(error));
    // Without this, the promise would resolve after a failure, and runAndFlash could not tell it
    // from a finished copy.
    throw error;
  }
}

export function DiagramCopyMenu({ source, svg, className }: { source: string; svg: string; className?: string }) {
  const { copied, hasCopied, writeAndFlash, runAndFlash } = useCopyFlash();
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <IconButton
          label="Copy diagram"
          icon={<CopyCheckIconStack copied={copied} hasCopied={hasCopied} />}
          withTooltip={false}
          data-copied={copied || undefined}
          className={className}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem onSelect={() => void writeAndFlash(source)}>Copy source</DropdownMenuItem>
        <DropdownMenuItem onSelect={() => void writeAndFlash(svg)}>Copy SVG</DropdownMenuItem>
        <DropdownMenuItem onSelect={() => void runAndFlash(() => copyPng(svg))}>Copy PNG</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

// A connector's logo on its brand's colour, or the first letter of its name if it has no logo.
import type { ComponentProps } from 'react';
import type { ConnectorCatalogView } from '@/shared/mcp/connectors';
import { cn } from '@/ui/foundation/kit/cn';
import { logoMap } from './logos';

/** Returns black for a light colour and white for a dark one. */
const textColourOn = (colour: string) => `oklch(from ${colour} calc((0.65 - l) * infinity) 0 0)`;

/** Contains a logo or a letter. It is hidden from screen readers, because the name is beside it. */
export const Tile = ({ className, ...props }: ComponentProps<'span'>) => (
  <span
    aria-hidden
    className={cn(
      'grid size-9 shrink-0 place-items-center rounded-md text-lg font-semibold inset-ring inset-ring-foreground/10 select-none',
      className,
    )}
    {...props}
  />
);

interface ConnectorTileProps {
  entry: Pick<ConnectorCatalogView, 'id' | 'name' | 'brandColor'>;
  className?: string;
}

export function ConnectorTile({ entry: { id, name, brandColor }, className }: ConnectorTileProps) {
  const logo = logoMap[id];
  return (
    <Tile style={{ backgroundColor: brandColor, color: textColourOn(brandColor) }} className={className}>
      {logo ? (
        // Atlassian's logo is as blue as its tile, so make it white.
        <img
          src={logo}
          alt=""
          draggable={false}
          className={cn('size-3/5', id === 'atlassian' && 'brightness-0 invert')}
        />
      ) : (
        name.charAt(0).toUpperCase()
      )}
    </Tile>
  );
}

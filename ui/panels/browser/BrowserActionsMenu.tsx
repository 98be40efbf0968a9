// The menu with further actions for a web page.
import { Code, MoreHorizontal } from 'lucide-react';
import { ipc } from '@/ui/foundation/ipc';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';

/** `hasPage` is false until the tab has loaded its first page. */
export const BrowserActionsMenu = ({ hasPage }: { hasPage: boolean }) => (
  <DropdownMenu modal={false}>
    <DropdownMenuTrigger asChild>
      <IconButton label="Browser actions" icon={<MoreHorizontal />} size="sm" withTooltip={false} />
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      <DropdownMenuItem disabled={!hasPage} onSelect={() => void ipc.browserOpenDevTools()}>
        <Code />
        Open developer tools
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
);

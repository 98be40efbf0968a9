// Actions shared by the rows of several sidebars, and the row that is shown during renaming.
import { Pencil, Pin, PinOff } from 'lucide-react';
import { useEffect } from 'react';
import { InlineRenameInput, type useInlineRename } from './inlineRename';
import { ROW_CLASS, RowHoverAction } from './sidebarControls';

interface RowActionProps {
  /** The name of the row's item, for the button's label. */
  name: string;
  tabIndex: number;
  onClick(): void;
}

export function PinAction({ pinned, name, ...props }: RowActionProps & { pinned?: boolean }) {
  const word = pinned ? 'Unpin' : 'Pin';
  return <RowHoverAction {...props} icon={pinned ? <PinOff /> : <Pin />} title={word} label={`${word} ${name}`} />;
}

export const RenameAction = ({ name, ...props }: RowActionProps) => (
  <RowHoverAction {...props} icon={<Pencil />} title="Rename" label={`Rename ${name}`} />
);

interface RenamedRowProps {
  id: string;
  renaming: Omit<ReturnType<typeof useInlineRename>, 'titleRef'>;
  ariaLabel: string;
  /** Called with the id when the renaming begins, and with nothing when it ends. */
  onRenaming?(id?: string): void;
}

export function RenamedRow({ id, renaming, ariaLabel, onRenaming }: RenamedRowProps) {
  useEffect(() => {
    onRenaming?.(id);
    return () => onRenaming?.();
  }, [id, onRenaming]);
  return (
    <div className={ROW_CLASS} data-row={id}>
      <InlineRenameInput
        value={renaming.value}
        onChange={renaming.setValue}
        onCommit={renaming.finish}
        onCancel={renaming.cancel}
        ariaLabel={ariaLabel}
      />
    </div>
  );
}

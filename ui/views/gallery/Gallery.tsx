// Shows all UI controls in all their states, for a visual check. Only automated runs can open it, under #gallery.
import {
  Bell,
  Copy,
  Ellipsis,
  FileText,
  Info,
  Pencil,
  Plus,
  Settings2,
  Trash2,
  TriangleAlert,
  CircleX,
  ChevronDown,
} from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Badge, type BadgeVariant } from '@/ui/foundation/kit/Badge';
import { Button, type ButtonSize, type ButtonVariant } from '@/ui/foundation/kit/Button';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '@/ui/foundation/kit/Collapsible';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuPortal,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { RichSelect, type RichSelectOption } from '@/ui/foundation/kit/RichSelect';
import { SelectMenu } from '@/ui/foundation/kit/SelectMenu';
import { Separator } from '@/ui/foundation/kit/Separator';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { SettingsChipGroup } from '@/ui/foundation/kit/SettingsChipGroup';
import { Snackbar } from '@/ui/foundation/kit/Snackbar';
import { THEME_OPTIONS } from '@/ui/foundation/kit/themeOptions';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { ConfigStatusStrip } from '@/ui/timeline/banners/ConfigStatusBanner';
import { NewSessions } from './NewSessions';
import { Fields, Row, Section } from './layout';
import { Look } from './Look';

/**
 * Reused in select options, a menu item, a tooltip, a dialog and a warning, so that cutting off
 * and wrapping can be compared with the same words. A shorter text would take the overflow case
 * away from all of them. It has no full stop because some users add their own.
 */
const LONG = 'A name that is far too long for the space it has, as names tend to be in real projects';

/**
 * Buttons goes through this list once for each size and once more for the disabled row, so 6
 * variants and 3 sizes give 18 enabled buttons and 6 disabled ones. The type rejects an unknown
 * variant but does not notice a missing one, so a new variant has to be added here by hand.
 * Entries also serve as React keys and must not repeat.
 */
const VARIANTS: ButtonVariant[] = ['default', 'outline', 'secondary', 'ghost', 'destructive', 'link'];
/**
 * Each entry is at once the key, the variant and the text of a badge in Notices, and the order
 * here is the order on screen. As with the buttons, the type does not demand that the list is
 * complete.
 */
const BADGES: BadgeVariant[] = ['default', 'secondary', 'outline', 'success', 'warning', 'destructive'];
/**
 * Only sizes that suit a button with text belong here, because each one is combined with every
 * variant and its text. The size icon-xs is therefore shown apart, on a button that holds nothing
 * but an icon.
 */
const SIZES: ButtonSize[] = ['default', 'sm', 'xs'];

/**
 * Mixes options with and without a description, then adds eight plain ones so that the list gets
 * long: index 0 becomes id "more-0" with the label "Model 1", and index 7 becomes "more-7" with
 * "Model 8". The ids "auto" and "long" are written out as values in Choices and Dialogs, so
 * renaming them here alone would leave those selects with a value that matches no option.
 */
const MODELS = [
  { id: 'auto', label: 'Auto', description: 'Chooses the model for every turn' },
  { id: 'fast', label: 'Fast' },
  { id: 'long', label: LONG, description: `${LONG}, and a description that needs more than one line` },
  ...Array.from({ length: 8 }, (_, index) => ({ id: `more-${index}`, label: `Model ${index + 1}` })),
];

/**
 * Covers an option with a description, one without, one that is disabled and one that is
 * unavailable. The last two are separate flags, so keep an example of each. The id "old" is also
 * part of the initial choice in Choices, which shows an option that is unavailable and yet
 * selected.
 */
const WEEKDAYS: RichSelectOption[] = [
  { id: 'mon', label: 'Monday', desc: 'The first day of the working week' },
  { id: 'tue', label: 'Tuesday' },
  { id: 'wed', label: 'Wednesday', disabled: true, desc: 'Not available today' },
  { id: 'old', label: 'Payday', unavailable: true, desc: 'No longer available' },
];

/**
 * Puts the sections below each other in one centred column that scrolls as a whole. The outer
 * element takes the full height and does the scrolling itself, so it needs a parent with a
 * definite height. Snackbar stands beside the column, not in it, and is there for the whole page
 * rather than for Notices alone.
 */
export function Gallery() {
  // The theme comes from the UI store and goes back to it through setTheme, without a local copy.
  // A choice made here therefore changes the preference of the whole application, not just the
  // look of this page.
  const theme = useUiStore((state) => state.themePreference);
  const setTheme = useUiStore((state) => state.setTheme);
  // Sections take no props and keep their own state, so a click in one renders only that section
  // again. A new theme preference renders all of them, but they stay mounted and keep what was
  // chosen or opened in them.
  return (
    <div className="h-full overflow-y-auto" data-testid="gallery">
      <div className="mx-auto max-w-240 px-6 pb-16">
        <header className="flex items-center justify-between py-6">
          <h1 className="text-xl font-semibold">Controls</h1>
          <SettingsChipGroup
            name="gallery-theme"
            label="Appearance"
            value={theme}
            options={THEME_OPTIONS}
            onChange={setTheme}
          />
        </header>
        <Buttons />
        <Choices />
        <Menus />
        <Dialogs />
        <Notices />
        <NewSessions />
        <Sections />
        <Panes />
        <Look />
      </div>
      <Snackbar />
    </div>
  );
}

/**
 * Builds the grid of sizes and variants from the two lists, then adds the cases that do not fit
 * into it. A variant's name is its button's text, except that "default" reads "Allow once", so the
 * main button is seen with a realistic label. The disabled row passes no size and so shows the
 * default one only.
 */
function Buttons() {
  // A button that holds only an icon has no text to be announced, hence the aria-label on the one
  // with the ellipsis; IconButton takes its label as a prop instead. The link points to #gallery,
  // the address of this page, so that following it does not lead away.
  return (
    <Section title="Buttons">
      {SIZES.map((size) => (
        <Row key={size} label={size}>
          {VARIANTS.map((variant) => (
            <Button key={variant} variant={variant} size={size}>
              {variant === 'default' ? 'Allow once' : variant}
            </Button>
          ))}
        </Row>
      ))}
      <Row label="disabled">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            {variant === 'default' ? 'Allow once' : variant}
          </Button>
        ))}
      </Row>
      <Row label="with icon">
        <Button>
          <Plus />
          New chat
        </Button>
        <Button variant="outline" size="sm">
          <Copy />
          Copy
        </Button>
        <Button variant="ghost" size="xs">
          <Pencil />
          Rename
        </Button>
        <Button variant="ghost" size="icon-xs" aria-label="More">
          <Ellipsis />
        </Button>
        <Button asChild variant="link">
          <a href="#gallery">A link</a>
        </Button>
      </Row>
      <Row label="icon buttons">
        <IconButton label="Settings" icon={<Settings2 />} />
        <IconButton label="Notifications" icon={<Bell />} size="sm" />
        <IconButton label="Delete" icon={<Trash2 />} disabled />
      </Row>
    </Section>
  );
}

/**
 * Holds one state for each kind of control and shares it between several samples. Samples with a
 * fixed value keep their look whatever is clicked, while those bound to the state show that a
 * choice arrives.
 */
function Choices() {
  // One boolean drives two checkboxes that exclude each other. At first it is true, so the first
  // is on and the second off. Ticking the second reports true, which is stored as false: now the
  // first is off and the second on. Without the negation in both value and handler they would move
  // together.
  const [checked, setChecked] = useState(true);
  // Belongs to the chips, despite its name. The disabled group is fixed to "split" and does not
  // follow it, so both groups look alike only until another chip is chosen in the first.
  const [size, setSize] = useState('split');
  // Only the first select displays this state. The other enabled ones have fixed values but the
  // same setter: choosing "Fast" in the one called "A long name" changes the first select to
  // "Fast", and the other goes on showing its long name.
  const [model, setModel] = useState('auto');
  const [day, setDay] = useState('mon');
  // Starts with a normal and an unavailable option, so the multiple select shows both kinds among
  // its chosen values. The select with the placeholder writes to this list too but always gets an
  // empty array, which keeps its placeholder in view.
  const [days, setDays] = useState(['mon', 'old']);
  // Both chip groups use these options, so "split" has to stay among them: it is the initial value
  // of one and the fixed value of the other. The last label is longer on purpose of comparison, as
  // chips of unequal width stand side by side.
  const chips = [
    { value: 'split', label: 'Split' },
    { value: 'inline', label: 'Inline' },
    { value: 'other', label: 'Neither of the two' },
  ];
  // The enabled checkboxes get their names from the label elements around them. The two disabled
  // ones stand alone and need an aria-label, and they have no handler because their value is
  // constant.
  return (
    <Section title="Choices">
      <Row label="checkbox">
        <label className="mr-3 flex items-center gap-2">
          <Checkbox checked={checked} onCheckedChange={setChecked} />
          Only while in the background
        </label>
        <label className="mr-3 flex items-center gap-2">
          <Checkbox checked={!checked} onCheckedChange={(next) => setChecked(!next)} />
          Always
        </label>
        <Checkbox checked disabled aria-label="Disabled, on" />
        <Checkbox checked={false} disabled aria-label="Disabled, off" />
      </Row>
      <Row label="chips">
        <SettingsChipGroup name="gallery-diff" label="Diff view" value={size} options={chips} onChange={setSize} />
      </Row>
      <Row label="disabled">
        <SettingsChipGroup
          name="gallery-off"
          label="Diff view"
          value="split"
          options={chips}
          onChange={setSize}
          disabled
        />
      </Row>
      <Fields label="select">
        <SelectMenu testId="gallery-model" ariaLabel="Model" value={model} onChange={setModel} options={MODELS} />
        <SelectMenu value="long" onChange={setModel} options={MODELS} ariaLabel="A long name" />
        <SelectMenu value="" onChange={setModel} options={MODELS} ariaLabel="Nothing chosen" />
        <SelectMenu value="auto" onChange={setModel} options={MODELS} ariaLabel="Disabled" disabled />
      </Fields>
      <Fields label="rich select">
        <RichSelect mode="single" ariaLabel="Day" value={day} onValueChange={setDay} options={WEEKDAYS} />
        <RichSelect mode="multi" ariaLabel="Days" value={days} onValueChange={setDays} options={WEEKDAYS} />
        <RichSelect mode="multi" value={[]} onValueChange={setDays} options={WEEKDAYS} placeholder="No day" />
        <RichSelect mode="single" value="tue" onValueChange={setDay} options={WEEKDAYS} disabled />
      </Fields>
    </Section>
  );
}

/**
 * Puts every kind of menu entry used here into a single menu: headings, plain, disabled and inset
 * items, a submenu and a checkbox. The menu has a set width, w-56, so the item with the long name
 * has to cope with less room than its text needs.
 */
function Menus() {
  // Lives here and not in the menu, so the tick is still right when the menu is closed and opened
  // again.
  const [pinned, setPinned] = useState(true);
  // The "as const" keeps the four sides as literal types; without it they would widen to string.
  // Each side is the key, the button's text and the direction of its tooltip. The last tooltip
  // names no side and has no arrow, and so shows the defaults with a text that must wrap.
  return (
    <Section title="Menus and tooltips">
      <Row>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline" testId="gallery-menu">
              Session
              <ChevronDown />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start" className="w-56">
            <DropdownMenuLabel>Session</DropdownMenuLabel>
            <DropdownMenuItem>
              <Pencil />
              Rename
            </DropdownMenuItem>
            <DropdownMenuItem disabled>
              <Copy />
              Copy link
            </DropdownMenuItem>
            <DropdownMenuSub>
              <DropdownMenuSubTrigger>
                <FileText />
                Export as
              </DropdownMenuSubTrigger>
              <DropdownMenuPortal>
                <DropdownMenuSubContent>
                  <DropdownMenuItem>Markdown</DropdownMenuItem>
                  <DropdownMenuItem>Plain text</DropdownMenuItem>
                </DropdownMenuSubContent>
              </DropdownMenuPortal>
            </DropdownMenuSub>
            <DropdownMenuSeparator />
            <DropdownMenuLabel inset>Sidebar</DropdownMenuLabel>
            <DropdownMenuCheckboxItem checked={pinned} onCheckedChange={setPinned}>
              Pinned
            </DropdownMenuCheckboxItem>
            <DropdownMenuItem inset>{LONG}</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <Separator orientation="vertical" className="h-5" />
        {(['top', 'right', 'bottom', 'left'] as const).map((side) => (
          <Tooltip key={side} content={`Opens to the ${side}`} side={side} arrow>
            <Button variant="ghost">{side}</Button>
          </Tooltip>
        ))}
        <Tooltip content={`${LONG}. It wraps, and stays readable.`}>
          <Button variant="ghost">long text</Button>
        </Tooltip>
      </Row>
    </Section>
  );
}

/**
 * Four buttons open four dialogs: a plain question, a bare title, a form with a select, and a text
 * of 24 paragraphs. No button in them does more than close, so "Delete" and "Remove" can be
 * pressed freely.
 */
function Dialogs() {
  // A single value instead of four booleans, so two dialogs can never be open at once. Clicking "A
  // long text" stores "long", and of the four comparisons only the one with "long" becomes true.
  const [open, setOpen] = useState<'' | 'short' | 'long' | 'empty' | 'question'>('');
  // Ignores the argument that onOpenChange passes and closes in any case. That works because the
  // dialogs are opened only by setOpen in the buttons above them; a trigger inside a Dialog that
  // reports true would close it instead.
  const close = () => setOpen('');
  // The empty dialog has no description and says so with an undefined aria-describedby. The short
  // one contains a select, so a list that opens above a dialog can be checked. The long one stays
  // open on a click outside, and the numbers from 1 to 24 show how far its text has been scrolled.
  return (
    <Section title="Dialogs">
      <Row>
        <Button variant="outline" testId="gallery-dialog" onClick={() => setOpen('short')}>
          Delete a session
        </Button>
        <Button variant="outline" testId="gallery-dialog-long" onClick={() => setOpen('long')}>
          A long text
        </Button>
        <Button variant="outline" testId="gallery-dialog-empty" onClick={() => setOpen('empty')}>
          An empty one
        </Button>
        <Button variant="outline" onClick={() => setOpen('question')}>
          A question
        </Button>
      </Row>
      <ConfirmDialog
        open={open === 'question'}
        title="Remove this folder?"
        description="It will be removed from the list."
        alert="Two sessions are still using it."
        confirmLabel="Remove"
        confirmVariant="destructive"
        onConfirm={close}
        onCancel={close}
      />
      <Dialog open={open === 'empty'} onOpenChange={close}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Empty</DialogTitle>
        </DialogContent>
      </Dialog>
      <Dialog open={open === 'short'} onOpenChange={close}>
        <DialogContent testId="gallery-dialog-content">
          <DialogHeader>
            <DialogTitle>Delete this session?</DialogTitle>
            <DialogDescription>
              Its conversation will be permanently deleted. The files it changed will be kept.
            </DialogDescription>
          </DialogHeader>
          <SelectMenu value="auto" onChange={() => {}} options={MODELS} ariaLabel="Model" />
          <DialogFooter>
            <Button variant="outline" onClick={close}>
              Cancel
            </Button>
            <Button variant="destructive" onClick={close}>
              Delete
            </Button>
          </DialogFooter>
          <DialogCloseButton onClose={close} />
        </DialogContent>
      </Dialog>
      <Dialog open={open === 'long'} onOpenChange={close}>
        <DialogContent preventCloseOnBackdropClick>
          <DialogHeader>
            <DialogTitle>{LONG}</DialogTitle>
            <DialogDescription>Clicking outside leaves this dialog open. Escape closes it.</DialogDescription>
            <DialogCloseButton onClose={close} />
          </DialogHeader>
          <div className="flex flex-col gap-3 text-base">
            {Array.from({ length: 24 }, (_, index) => (
              <p key={index}>{`${index + 1}. ${LONG}.`}</p>
            ))}
          </div>
          <DialogFooter>
            <Button onClick={close}>Done</Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </Section>
  );
}

/**
 * Toasts appear only after a click, while alerts, strips and badges are there from the start.
 * Three toasts go through showToast with a kind and a message; the fourth calls sonner directly,
 * since it also sets a description, an action and a duration of 8000 milliseconds.
 */
function Notices() {
  // ConfigStatusStrip is rendered twice to show both outcomes next to each other; the bare
  // configValid means true. The long name in the warning makes that alert wrap, while the other
  // two have short texts.
  return (
    <Section title="Notices">
      <Row>
        <Button variant="outline" onClick={() => showToast('info', 'The session was renamed.')}>
          Information
        </Button>
        <Button
          variant="outline"
          onClick={() => showToast('warn', 'The configuration file was changed by another program.')}
        >
          Warning
        </Button>
        <Button variant="outline" onClick={() => showToast('error', 'Could not attach the file.')}>
          Error
        </Button>
        <Button
          variant="outline"
          onClick={() =>
            toast.success('Thanks, feedback received!', {
              description: 'A description that says a little more about it.',
              action: { label: 'Undo', onClick: () => {} },
              duration: 8000,
            })
          }
        >
          With an action
        </Button>
      </Row>
      <Alert>
        <Info />
        <AlertDescription>Changes take effect in the next session.</AlertDescription>
      </Alert>
      <Alert variant="warning">
        <TriangleAlert />
        <AlertDescription>The configuration was changed outside the application. {LONG}.</AlertDescription>
      </Alert>
      <Alert variant="destructive">
        <CircleX />
        <AlertDescription>The server did not respond. Check its address, then try again.</AlertDescription>
      </Alert>
      <ConfigStatusStrip configValid />
      <ConfigStatusStrip configValid={false} />
      <Row label="badges">
        {BADGES.map((variant) => (
          <Badge key={variant} variant={variant}>
            {variant}
          </Badge>
        ))}
      </Row>
    </Section>
  );
}

/**
 * Needs no state, because each Collapsible keeps track of itself: defaultOpen sets only how the
 * first one starts, and the second starts closed. Together they show both positions without a
 * click.
 */
function Sections() {
  return (
    <Section title="Cards and sections">
      <SettingsCard>
        <h3 className="font-medium">Appearance</h3>
        <p className="mt-1 text-muted-foreground">Follows the system unless you choose otherwise.</p>
      </SettingsCard>
      <Collapsible defaultOpen>
        <CollapsibleTrigger>
          Advanced
          <ChevronDown />
        </CollapsibleTrigger>
        <CollapsibleContent>
          <p className="text-muted-foreground">Environment, arguments and timeouts.</p>
        </CollapsibleContent>
      </Collapsible>
      <Collapsible>
        <CollapsibleTrigger>
          Closed
          <ChevronDown />
        </CollapsibleTrigger>
        <CollapsibleContent>Here it is.</CollapsibleContent>
      </Collapsible>
    </Section>
  );
}

/**
 * Nests one split in the other to get three panes. The outer one has the sidebar as its primary
 * pane, and its secondary pane is the inner split, whose primary pane lies on the right.
 */
function Panes() {
  // True means collapsed, so both panes start open. The button and the split itself write to the
  // same state, which keeps them in agreement whichever of the two is used.
  const [left, setLeft] = useState(false);
  const [right, setRight] = useState(false);
  // The minimum widths of the inner split, 120 and 120, add up to the 240 that the outer one
  // reserves for its secondary pane. If one of them grows, raise the outer value too, or the inner
  // panes may get less than they ask for. The storage keys differ so that the two splits do not
  // share an entry.
  return (
    <Section title="Split panes">
      <Row>
        <Button variant="outline" size="sm" onClick={() => setLeft(!left)} testId="gallery-left">
          Left pane
        </Button>
        <Button variant="outline" size="sm" onClick={() => setRight(!right)}>
          Right pane
        </Button>
      </Row>
      <div className="h-48 overflow-hidden rounded-lg border">
        <ResizableSplit
          data-testid="gallery-split"
          primaryName="left pane"
          storageKey="vexel.gallery.left"
          defaultWidth={200}
          primaryMaxWidth={400}
          secondaryMinWidth={240}
          collapsed={left}
          onCollapsedChange={setLeft}
          primaryClassName="bg-sidebar"
          primary={
            <p className="p-3 text-muted-foreground">A sidebar whose text keeps its lines while it opens and closes.</p>
          }
          secondary={
            <ResizableSplit
              side="right"
              primaryName="right pane"
              storageKey="vexel.gallery.right"
              defaultWidth={200}
              primaryMinWidth={120}
              secondaryMinWidth={120}
              collapsed={right}
              onCollapsedChange={setRight}
              hideDividerWhenCollapsed
              primary={<p className="p-3 text-muted-foreground">A panel on the right.</p>}
              secondary={<p className="p-3">The conversation takes the rest.</p>}
            />
          }
        />
      </div>
    </Section>
  );
}

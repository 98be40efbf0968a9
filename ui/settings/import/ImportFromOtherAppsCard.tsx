// Offers the import from other agent applications in the general settings. Its dialog is lazy-loaded.
import { lazy, Suspense, useState } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { useFirstOpening } from '@/ui/foundation/kit/useFirstOpening';
import { Hint, TitledCard } from '../layout';

const TITLE = 'Import from other apps';
const DESCRIPTION =
  'Bring over skills and MCP servers from other AI coding tools installed on this computer. Existing settings are kept.';

const ImportDialog = lazy(() => import('./ImportDialog').then((all) => ({ default: all.ImportDialog })));

export function ImportFromOtherAppsCard() {
  const [open, setOpen] = useState(false);
  const mounted = useFirstOpening(open);
  return (
    <TitledCard title={TITLE}>
      <div className="flex flex-col items-start gap-x-6 gap-y-3 @md:flex-row @md:items-center">
        <div className="flex-1">
          <Hint>{DESCRIPTION}</Hint>
        </div>
        <Button variant="outline" onClick={() => setOpen(true)}>
          Import…
        </Button>
      </div>
      <Suspense>
        {mounted && <ImportDialog title={TITLE} description={DESCRIPTION} open={open} onOpenChange={setOpen} />}
      </Suspense>
    </TitledCard>
  );
}

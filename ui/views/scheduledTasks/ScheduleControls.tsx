// The form controls for how often and when a task runs.
import { useState, type ComponentProps } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { SettingsField } from '@/ui/settings/layout';
import { clampToRange, DAYS_OF_MONTH, MINUTES, type TaskDraft, type WholeRange } from './taskDraft';

const FREQUENCIES = [
  { value: 'manual', label: 'Manual' },
  { value: 'hourly', label: 'Hourly' },
  { value: 'daily', label: 'Daily' },
  { value: 'weekdays', label: 'Weekdays' },
  { value: 'weekly', label: 'Weekly' },
  { value: 'monthly', label: 'Monthly' },
] as const;

const TIME_FREQUENCIES: readonly TaskDraft['frequency'][] = ['daily', 'weekdays', 'weekly', 'monthly'];

/** Starts with Sunday, which is day 0. */
const WEEKDAYS = ['Su', 'Mo', 'Tu', 'We', 'Th', 'Fr', 'Sa'];

const Chip = ({ pressed, ...props }: ComponentProps<'button'> & { pressed: boolean }) => (
  <Button
    variant="outline"
    aria-pressed={pressed}
    className={cn('font-normal', pressed ? 'border-accent bg-accent-soft' : 'border-border text-muted-foreground')}
    {...props}
  />
);

interface NumberFieldProps {
  label: string;
  range: WholeRange;
  value: number;
  onChange(value: number): void;
}

/** Shows the text while the user is typing, and the resulting number once the field loses the focus. */
function NumberField({ label, range, value, onChange }: NumberFieldProps) {
  const [typed, setTyped] = useState<string>();
  return (
    <SettingsField label={label}>
      <input
        type="number"
        aria-label={label}
        {...range}
        value={typed ?? value}
        onChange={({ target }) => {
          setTyped(target.value);
          if (target.value !== '') onChange(clampToRange(range, Number(target.value)));
        }}
        onBlur={() => setTyped(undefined)}
        className={cn(FIELD, 'w-28')}
      />
    </SettingsField>
  );
}

interface ScheduleControlsProps {
  draft: TaskDraft;
  set(fields: Partial<TaskDraft>): void;
}

export function ScheduleControls({ draft, set }: ScheduleControlsProps) {
  const { frequency, minute, time, weekdays, dayOfMonth } = draft;
  function toggleDay(day: number): void {
    if (!weekdays.includes(day)) set({ weekdays: [...weekdays, day] });
    else if (weekdays.length > 1) set({ weekdays: weekdays.filter((chosen) => chosen !== day) });
  }
  return (
    <div className="flex flex-col gap-3">
      <div role="group" aria-label="Frequency" className="flex flex-wrap gap-1.5">
        {FREQUENCIES.map(({ value, label }) => (
          <Chip key={value} pressed={value === frequency} onClick={() => set({ frequency: value })}>
            {label}
          </Chip>
        ))}
      </div>
      <div className="flex flex-wrap gap-x-6 gap-y-3 empty:hidden">
        {frequency === 'hourly' && (
          <NumberField
            label="Minute past the hour"
            range={MINUTES}
            value={minute}
            onChange={(next) => set({ minute: next })}
          />
        )}
        {TIME_FREQUENCIES.includes(frequency) && (
          <SettingsField label="Time">
            <input
              type="time"
              aria-label="Time"
              value={time}
              onChange={({ target }) => target.value && set({ time: target.value })}
              className={cn(FIELD, 'w-28')}
            />
          </SettingsField>
        )}
        {frequency === 'weekly' && (
          <SettingsField label="Days of week">
            <div role="group" aria-label="Days of week" className="flex min-h-8 flex-wrap items-center gap-1.5">
              {WEEKDAYS.map((label, day) => (
                <Chip key={label} pressed={weekdays.includes(day)} onClick={() => toggleDay(day)}>
                  {label}
                </Chip>
              ))}
            </div>
          </SettingsField>
        )}
        {frequency === 'monthly' && (
          <NumberField
            label="Day of month"
            range={DAYS_OF_MONTH}
            value={dayOfMonth}
            onChange={(next) => set({ dayOfMonth: next })}
          />
        )}
      </div>
    </div>
  );
}

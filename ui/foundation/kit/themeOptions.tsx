// The options of the appearance setting.
import { Monitor, Moon, Sun } from 'lucide-react';
import type { ThemePreference } from '../stores/uiStore';
import type { ChipOption } from './SettingsChipGroup';

export const THEME_OPTIONS: readonly ChipOption<ThemePreference>[] = [
  { value: 'system', label: 'System', icon: <Monitor />, testId: 'settings-appearance-system' },
  { value: 'dark', label: 'Dark', icon: <Moon />, testId: 'settings-appearance-dark' },
  { value: 'light', label: 'Light', icon: <Sun />, testId: 'settings-appearance-light' },
];

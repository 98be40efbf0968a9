// The icons of chips and of suggested files.
import {
  Bug,
  FileArchive,
  FileBraces,
  FileCode,
  FileHeadphone,
  FileImage,
  FilePlay,
  FileSpreadsheet,
  FileText,
  Layers,
  type LucideIcon,
  Terminal,
  Wrench,
} from 'lucide-react';
import { createElement, type ReactElement } from 'react';
import { fileBaseName } from '@/shared/utils/filePaths';

const FILE_ICONS: Readonly<Record<string, LucideIcon>> = {
  file: FileText,
  'file-text': FileText,
  'file-archive': FileArchive,
  'file-audio': FileHeadphone,
  'file-code': FileCode,
  'file-image': FileImage,
  'file-json': FileBraces,
  'file-spreadsheet': FileSpreadsheet,
  'file-video': FilePlay,
};

const ICONS: Readonly<Record<string, LucideIcon>> = {
  bug: Bug,
  command: Terminal,
  compact: Layers,
  skill: Wrench,
  ...FILE_ICONS,
};

const FILE_ICON_BY_EXT = new Map(
  Object.entries({
    'file-code':
      'ts tsx js jsx mjs cjs py rb go rs java kt c h cc cpp hpp cs swift php sh bash zsh html css scss less vue svelte ' +
      'sql graphql proto',
    'file-image': 'png jpg jpeg gif webp svg bmp ico',
    'file-json': 'json jsonc yaml yml toml xml',
    'file-spreadsheet': 'csv xls xlsx',
    'file-archive': 'zip tar gz tgz dmg',
    'file-video': 'mp4 mov webm mkv',
    'file-audio': 'mp3 wav ogg flac',
    'file-text': 'md mdx txt rst pdf log doc docx',
  }).flatMap(([key, extensions]) => extensions.split(' ').map((extension) => [extension, key] as const)),
);

export function fileIconKey(path: string): string {
  const name = fileBaseName(path);
  const dot = name.lastIndexOf('.');
  return (dot > 0 && FILE_ICON_BY_EXT.get(name.slice(dot + 1).toLowerCase())) || 'file';
}

const renderIcon = (icon: LucideIcon, className?: string): ReactElement =>
  createElement(icon, { 'aria-hidden': true, className });

export const renderFileIcon = (key: string, className?: string): ReactElement =>
  renderIcon(FILE_ICONS[key] ?? FileText, className);

/** A chip without its own icon gets the icon of its type. */
export const renderChipIcon = (key: string | undefined, objectType: string, className?: string): ReactElement =>
  renderIcon(ICONS[key ?? objectType] ?? ICONS[objectType] ?? Terminal, className);

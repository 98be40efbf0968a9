// The icon of a file that the agent created, chosen by the file's name.
import {
  Calendar,
  File,
  FileArchive,
  FileCode,
  FileImage,
  FileSpreadsheet,
  FileText,
  Presentation,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { getLowercaseExtension } from '@/shared/utils/attachments';

const ICONS = [
  [Presentation, '.pptx'],
  [FileSpreadsheet, '.xlsx .csv'],
  [FileText, '.docx .pdf .md .markdown'],
  [FileCode, '.html .htm'],
  [FileImage, '.png .jpg .jpeg .gif .webp .svg'],
  [FileArchive, '.zip'],
  [Calendar, '.ics'],
] as const;

export function artifactIconFor(name: string): ReactNode {
  const extension = getLowercaseExtension(name);
  const Icon = ICONS.find(([, extensions]) => extension && extensions.split(' ').includes(extension))?.[0] ?? File;
  return <Icon aria-hidden className="text-muted-foreground" />;
}

// The connectors' logos as image URLs, by the connectors' ids in the catalog.
import atlassian from '@iconify-icons/logos/atlassian';
import gmail from '@iconify-icons/logos/google-gmail';
import calendar from '@iconify-icons/logos/google-calendar';
import drive from '@iconify-icons/logos/google-drive';
import slack from '@iconify-icons/logos/slack-icon';

interface Drawing {
  width?: number;
  height?: number;
  body: string;
}

/** Creates a separate image: the gradients of two inline drawings could have the same id. */
const imageOf = ({ width = 16, height = 16, body }: Drawing): string =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`)}`;

const norvexLogo = imageOf({
  width: 20,
  height: 20,
  body: '<path fill="#1c1c24" d="M2.5 17.5v-15h4.8l5.9 8.7V2.5h4.3v15h-4.8L6.8 8.8v8.7z"/>',
});

/** A pointer on a screen. */
const computerLogo = imageOf({
  width: 24,
  height: 24,
  body:
    '<g fill="none" stroke="#fff" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round">' +
    '<rect x="2" y="3" width="20" height="14" rx="2"/><path d="M12 17v4M8 21h8M9.5 6.5l6 2.3-2.6 1-1 2.7z"/></g>',
});

export const logoMap: Readonly<Record<string, string | undefined>> = {
  atlassian: imageOf(atlassian),
  'computer-use': computerLogo,
  'google-calendar': imageOf(calendar),
  'google-drive': imageOf(drive),
  'google-gmail': imageOf(gmail),
  norvex: norvexLogo,
  'norvex-eu': norvexLogo,
  'norvex-india': norvexLogo,
  slack: imageOf(slack),
};

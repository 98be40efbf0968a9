// Restores characters of Word files that the converter leaves out: hyphens that keep a word on one line, and symbols such
// as the arrow that Word makes of "-->".
import { strFromU8, strToU8, zipSync } from 'fflate';
import { unpack } from '../unpack';

/** A font's character, followed by the ordinary one that looks like it. */
const SYMBOLS = {
  Symbol: 'DΔ FΦ SΣ WΩ aα bβ dδ eε fφ gγ hη lλ mμ pπ qθ rρ sσ tτ wω £≤ ¥∞ ¬← ®→ °° ±± ³≥ ´× ·• ¹≠ »≈ Æ∅ Ö√',
  Wingdings: 'J☺ L☹ o☐ x☒ ¨☐ ß← à→ á↑ â↓ ç← è→ ó⇔ û✗ ü✓ ý☒ þ☑',
};

function characterFor(element: string): string {
  if (element.startsWith('<w:noBreakHyphen')) return '\u2011';
  const font = /w:font="(Symbol|Wingdings)"/.exec(element)?.[1] as keyof typeof SYMBOLS | undefined;
  const code = /w:char="[\dA-F]{2}([\dA-F]{2})"/i.exec(element)?.[1] ?? '';
  const character = String.fromCharCode(parseInt(code, 16));
  const pair = font && SYMBOLS[font].split(' ').find((each) => each.startsWith(character));
  return pair?.[1] ?? '\uFFFD';
}

/** Returns any other file unchanged. */
export async function restoreCharacters(file: Uint8Array): Promise<Uint8Array> {
  try {
    const restored: Record<string, Uint8Array> = {};
    for (const [path, bytes] of Object.entries(await unpack(file, /^word\/[^/]+\.xml$/))) {
      const text = strFromU8(bytes);
      const complete = text.replace(
        /<w:(?:noBreakHyphen|sym)\b[^>]*\/>/g,
        (element) => `<w:t>${characterFor(element)}</w:t>`,
      );
      if (complete !== text) restored[path] = strToU8(complete);
    }
    if (Object.keys(restored).length === 0) return file;
    return zipSync({ ...(await unpack(file, /[^/]$/)), ...restored }, { level: 0 });
  } catch {
    // It isn't an archive, or it is damaged or too large. The converter decides what can be shown.
    return file;
  }
}

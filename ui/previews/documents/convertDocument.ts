// Converts the bytes of a word-processing file to Markdown. Only this file uses the converter.
import loadConverter, { toDocument } from '@firecrawl/anydoc-wasm';
import { bytesFromBase64 } from '../bytes';
import { serializeDocumentModel } from './documentMarkdown';
import { restoreCharacters } from './wordCharacters';

let converter: Promise<unknown> | undefined;

export async function convertDocumentBase64(base64: string): Promise<string> {
  const bytes = bytesFromBase64(base64);
  converter ??= loadConverter();
  try {
    await converter;
  } catch (error) {
    // The next document has to load the converter again.
    converter = undefined;
    throw error;
  }
  return serializeDocumentModel(toDocument(await restoreCharacters(bytes)));
}

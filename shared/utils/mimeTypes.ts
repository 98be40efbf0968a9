// Determines which file types contain text. The main process uses this when it reads files, and the page when it
// displays them.

const TEXT_APPLICATION_TYPES =
  /^application\/(?:(?:.+\+)?(?:json|xml|yaml)|javascript|ecmascript|sql|toml|x-(?:sh|httpd-php|tex|perl|python|yaml))$/;

export const isTextMimeType = (type: string): boolean =>
  type.startsWith('text/') || type === 'image/svg+xml' || TEXT_APPLICATION_TYPES.test(type);

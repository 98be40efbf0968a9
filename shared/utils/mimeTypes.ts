// Which types of files hold text. The main process asks it of what it has read, the page of what it may show.

const TEXT_APPLICATION_TYPES =
  /^application\/(?:(?:.+\+)?(?:json|xml|yaml)|javascript|ecmascript|sql|toml|x-(?:sh|httpd-php|tex|perl|python|yaml))$/;

export const isTextMimeType = (type: string): boolean =>
  type.startsWith('text/') || type === 'image/svg+xml' || TEXT_APPLICATION_TYPES.test(type);

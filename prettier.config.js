// How code is laid out; `npm run format` applies it, `npm run lint` checks it.
export default { singleQuote: true, printWidth: 120 };

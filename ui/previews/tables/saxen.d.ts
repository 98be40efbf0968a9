// The part of this XML parser that workbooks need. The package contains no types.
declare module 'saxen' {
  type Decode = (text: string) => string;

  export class Parser {
    /** Sets the prefix for each namespace. */
    ns(prefixes: Record<string, string>): this;
    on(
      event: 'openTag',
      handler: (name: string, attributes: () => Record<string, string>, decode: Decode) => void,
    ): this;
    on(event: 'closeTag', handler: (name: string) => void): this;
    on(event: 'text', handler: (text: string, decode: Decode) => void): this;
    on(event: 'cdata', handler: (text: string) => void): this;
    parse(xml: string): void;
  }
}

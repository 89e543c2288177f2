/** What every process offers beyond the language itself, so that shared code needs neither Node's nor the DOM's types. */
declare function structuredClone<T>(value: T): T;

declare class TextEncoder {
  encode(text: string): Uint8Array;
}

declare class TextDecoder {
  decode(bytes: Uint8Array): string;
}

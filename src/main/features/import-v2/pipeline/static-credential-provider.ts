import { inspect } from "node:util";

/** The secrets that one import may use. However it is printed, it shows only how many there are. */
export class StaticCredentialProvider {
  readonly #credentials: ReadonlyMap<string, string>;

  constructor(credentials: Readonly<Record<string, string>>) {
    this.#credentials = new Map(Object.entries(credentials));
  }

  async getCredential(key: string): Promise<string | null> {
    return this.#credentials.get(key) ?? null;
  }

  async hasCredential(key: string): Promise<boolean> {
    return this.#credentials.has(key);
  }

  toJSON(): { readonly type: "StaticCredentialProvider"; readonly keyCount: number } {
    return { type: "StaticCredentialProvider", keyCount: this.#credentials.size };
  }

  toString(): string {
    return `[StaticCredentialProvider: ${this.#credentials.size} keys]`;
  }

  [inspect.custom](): string {
    return `StaticCredentialProvider(${this.#credentials.size} keys)`;
  }
}

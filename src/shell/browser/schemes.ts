import type { SchemeAnswer, SchemeRequest, ShellSchemes } from "../api/scheme.ts";

export type SchemeHandler = (request: SchemeRequest) => SchemeAnswer | Promise<SchemeAnswer>;

/** Who answers the addresses of which scheme. */
export class Schemes implements ShellSchemes {
  readonly #handlers = new Map<string, SchemeHandler>();

  /** A later handler replaces the earlier one. */
  handle(scheme: string, handler: SchemeHandler): void {
    this.#handlers.set(scheme, handler);
  }

  isHandled(scheme: string): boolean {
    return this.#handlers.has(scheme);
  }

  handlerOf(scheme: string): SchemeHandler | undefined {
    return this.#handlers.get(scheme);
  }
}

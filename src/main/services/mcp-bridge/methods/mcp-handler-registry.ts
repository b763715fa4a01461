import { MethodNotFoundError } from "./method-not-found-error.ts";

export interface McpHandlerContext {
  readonly traceId: string;
  readonly connectionId?: string;
  readonly timestamp: number;
  /** The socket has checked the token before. */
  readonly authenticated: true;
  /** What the AI client calls itself. */
  readonly clientName?: string | undefined;
  /** Aborts when the AI client is gone. */
  readonly disconnected?: AbortSignal;
}

export type McpHandler = (params: unknown, context: McpHandlerContext) => Promise<unknown>;

export interface McpMethodOptions {
  readonly description?: string;
  readonly deprecated?: boolean;
  readonly replacedBy?: string;
}

export type McpMethodMetadata = McpMethodOptions & { readonly method: string };

/** The methods of the Model Context Protocol that are answered. */
export class McpHandlerRegistry {
  readonly #entries = new Map<
    string,
    { readonly handler: McpHandler; readonly metadata: McpMethodMetadata }
  >();

  get size(): number {
    return this.#entries.size;
  }

  register(method: string, handler: McpHandler, options: McpMethodOptions = {}): void {
    this.#entries.set(method, { handler, metadata: { method, ...options } });
  }

  has(method: string): boolean {
    return this.#entries.has(method);
  }

  getMetadata(method: string): McpMethodMetadata | undefined {
    return this.#entries.get(method)?.metadata;
  }

  getMethods(): string[] {
    return [...this.#entries.keys()];
  }

  getAllMetadata(): McpMethodMetadata[] {
    return [...this.#entries.values()].map(({ metadata }) => metadata);
  }

  async handle(method: string, params: unknown, context: McpHandlerContext): Promise<unknown> {
    const entry = this.#entries.get(method);
    if (!entry) throw new MethodNotFoundError(method);
    return entry.handler(params, context);
  }

  unregister(method: string): boolean {
    return this.#entries.delete(method);
  }

  clear(): void {
    this.#entries.clear();
  }
}

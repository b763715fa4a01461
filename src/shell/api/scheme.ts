export interface SchemeRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

export interface SchemeAnswer {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** A stream is passed on as it comes; a path is served with byte ranges and a content type. */
  readonly body?: string | Uint8Array | ReadableStream<Uint8Array> | { readonly path: string };
}

export interface ShellSchemes {
  handle(scheme: string, handler: (request: SchemeRequest) => SchemeAnswer | Promise<SchemeAnswer>): void;
  isHandled(scheme: string): boolean;
}

/** One request, to a host whose addresses were found to be harmless. */
export interface PreviewRequest {
  readonly url: URL;
  readonly headers: Readonly<Record<string, string>>;
  readonly signal: AbortSignal;
  readonly addresses: readonly string[];
}

/** As much of a web response as previews need. */
export interface PreviewResponse {
  readonly status: number;
  readonly ok: boolean;
  readonly headers: Pick<Headers, "get">;
  readonly body: ReadableStream<Uint8Array> | null;
  arrayBuffer(): Promise<ArrayBuffer>;
}

export type SendPreviewRequest = (request: PreviewRequest) => Promise<PreviewResponse>;

/**
 * What the program that AI clients start asks of the application over their socket: one JSON text per line, and an answer
 * of the same form.
 */
export interface BridgeRequest {
  readonly jsonrpc: "2.0";
  readonly id: string;
  readonly method: string;
  readonly params: {
    readonly traceId: string;
    /** "Bearer " and the token from the application's token file. */
    readonly authorization: string;
    readonly payload?: unknown;
    /** What the AI client calls itself, once it has said so. */
    readonly clientName?: string;
  };
}

export const BridgeErrorCode = {
  UNAUTHORIZED: "KESTRUNE_UNAUTHORIZED",
  INVALID_INPUT: "KESTRUNE_INVALID_INPUT",
  TIMEOUT: "KESTRUNE_TIMEOUT",
  INTERNAL: "KESTRUNE_INTERNAL",
} as const;
export type BridgeErrorCode = (typeof BridgeErrorCode)[keyof typeof BridgeErrorCode];

export interface BridgeResponse {
  readonly jsonrpc: "2.0";
  readonly id: string;
  readonly result?: unknown;
  readonly error?: { readonly code: string; readonly message: string; readonly details?: unknown };
}

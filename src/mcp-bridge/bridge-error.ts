/** As JSON-RPC numbers them. */
export const McpErrorCode = {
  INVALID_REQUEST: -32600,
  METHOD_NOT_FOUND: -32601,
  INVALID_PARAMS: -32602,
  INTERNAL_ERROR: -32603,
} as const;

const BY_APPLICATION_CODE: ReadonlyMap<string, number> = new Map([
  ["KESTRUNE_UNAUTHORIZED", McpErrorCode.INVALID_REQUEST],
  ["KESTRUNE_NOT_FOUND", McpErrorCode.INVALID_PARAMS],
  ["KESTRUNE_INVALID_INPUT", McpErrorCode.INVALID_PARAMS],
]);

/** The application has answered with a refusal or a failure. */
export class BridgeError extends Error {
  override readonly name = "BridgeError";
  readonly code: string;
  readonly mcpCode: number;

  constructor(message: string, code: string) {
    super(message);
    this.code = code;
    this.mcpCode = BY_APPLICATION_CODE.get(code) ?? McpErrorCode.INTERNAL_ERROR;
  }
}

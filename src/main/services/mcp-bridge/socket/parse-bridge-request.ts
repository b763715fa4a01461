import type { BridgeRequest } from "../../../../../shared/mcp-bridge/bridge-request.ts";
import { isRecord, parseRecord } from "../../../../../shared/values.ts";

/** Nothing where a line is no request. */
export function parseBridgeRequest(line: string): BridgeRequest | undefined {
  const { jsonrpc, id, method, params } = parseRecord(line) ?? {};
  if (jsonrpc !== "2.0" || typeof id !== "string" || typeof method !== "string") return undefined;
  if (!isRecord(params)) return undefined;
  const { traceId, authorization, payload, clientName } = params;
  if (typeof traceId !== "string" || typeof authorization !== "string") return undefined;
  return {
    jsonrpc,
    id,
    method,
    params: { traceId, authorization, payload, ...(typeof clientName === "string" && { clientName }) },
  };
}

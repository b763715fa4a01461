import type { HITLRequest, HITLResponse } from "../../../../../shared/agent/hitl-request.ts";
import { isRecord } from "../../../../../shared/values.ts";

/** A key that was typed into the answer is for the secret store alone. */
export function withoutTypedSecret(
  { inputData, metadata }: HITLRequest,
  response: HITLResponse,
): HITLResponse {
  const notification = metadata?.errorNotification;
  const asksForKey = isRecord(notification) && notification.requiresConfigChange === true;
  if (!response.data || !(inputData?.inputType === "password" || asksForKey)) return response;
  const { inputValue: _secret, ...data } = response.data;
  return { ...response, data };
}

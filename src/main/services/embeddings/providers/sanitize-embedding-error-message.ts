import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";

/** A service's words about a failure, fit for logs and users: they may repeat the key that was sent. */
export function sanitizeEmbeddingErrorMessage(message: string, apiKey?: string): string {
  const withoutKey = apiKey ? message.replaceAll(apiKey, "[secret]") : message;
  return sanitizeErrorText(withoutKey);
}

/*
 * Turns whatever a job threw into a plain record. The decorated error is read first, and the
 * thrown one helps out with code and message. Fields without a usable value are left out, not set
 * to undefined, and the texts go through maskSecrets.
 */
import { maskSecrets } from "../../../../libs/mask-secrets.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { readFailure, readUserMessage } from "../../errors/failure.ts";

const TEXT_FIELDS = ["title", "userMessage", "category"] as const;

/** What the window shows of a failure. Providers quote keys in their errors. */
export function describeJobFailure(
  thrown: unknown,
  decorated: unknown,
  inputProviderId: string | undefined,
): Readonly<Record<string, unknown>> {
  const failure = readFailure(decorated);
  // Takes the first code that is a string: with 429 on the decorated error and "rate_limit" on the
  // thrown one, the result is "rate_limit".
  const code = [failure.code, readFailure(thrown).code].find((value) => typeof value === "string");
  const providerId = typeof failure.providerId === "string" ? failure.providerId : inputProviderId;
  return {
    message: maskSecrets(readUserMessage(decorated) ?? messageOf(thrown)),
    ...(code !== undefined && { code }),
    ...Object.fromEntries(
      TEXT_FIELDS.flatMap((field) => {
        const text = failure[field];
        return typeof text === "string" ? [[field, maskSecrets(text)]] : [];
      }),
    ),
    ...(typeof failure.retryable === "boolean" && { retryable: failure.retryable }),
    ...(providerId && { providerId }),
    ...(failure.metadata !== undefined && { metadata: failure.metadata }),
  };
}

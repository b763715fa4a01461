import { basename } from "node:path";
import type { ManagedRuntimeAuth } from "./create-managed-runtime-security-policy.ts";
import type { Replacements } from "./replace-hidden-texts.ts";

const SECRET_FLAG = /^-.*(?:key|token|password|secret)$|^-hft$/;
const MASK = "[redacted]";

/** What a server knows and must not be seen in its output: its secrets, and where the user keeps the model. */
export function listHiddenTexts(
  args: readonly string[],
  auth: ManagedRuntimeAuth,
  modelPath: string,
): Replacements {
  const secrets = args.filter((_, index) => SECRET_FLAG.test(args[index - 1] ?? ""));
  if (auth.mode === "bearer-token") secrets.push(auth.apiKey);
  const masked = secrets.filter((secret) => secret !== "").map((secret) => [secret, MASK] as const);
  return [...masked, [modelPath, basename(modelPath)]];
}

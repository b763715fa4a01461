import { randomBytes } from "node:crypto";
import { messageOf } from "../../../libs/message-of.ts";
import { normalizeLocalServerBaseUrl } from "../server/normalize-local-server-base-url.ts";

export type ManagedRuntimeAuth =
  | { readonly mode: "bearer-token"; readonly apiKey: string }
  | { readonly mode: "none"; readonly residualRisk: "loopback-without-auth" };

export interface ManagedRuntimeSecurityPolicy {
  readonly baseUrl: string;
  readonly auth: ManagedRuntimeAuth;
}

export type ManagedRuntimeSecurityPolicyResult =
  | { readonly ok: true; readonly policy: ManagedRuntimeSecurityPolicy }
  | { readonly ok: false; readonly reason: "invalid-base-url"; readonly message: string };

const KEY_BYTES = 32;

/** Other users of this computer can reach the server too: it gets a key of its own whenever it can check one. */
export function createManagedRuntimeSecurityPolicy(
  { baseUrl, supportedFlags }: { readonly baseUrl: string; readonly supportedFlags: readonly string[] },
  generateKey: () => string = () => randomBytes(KEY_BYTES).toString("hex"),
): ManagedRuntimeSecurityPolicyResult {
  const refuse = (message: string) => ({ ok: false, reason: "invalid-base-url", message }) as const;
  let address: string | undefined;
  try {
    address = normalizeLocalServerBaseUrl({ value: baseUrl, label: "managed runtime base URL" });
  } catch (error) {
    return refuse(messageOf(error));
  }
  if (!address) return refuse("Managed runtime base URL is required.");
  const auth: ManagedRuntimeAuth = supportedFlags.includes("--api-key")
    ? { mode: "bearer-token", apiKey: generateKey() }
    : { mode: "none", residualRisk: "loopback-without-auth" };
  return { ok: true, policy: { baseUrl: address, auth } };
}

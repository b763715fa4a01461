/*
 * Puts into words that an assistant is ready and who pays; a billing source that has no entry in
 * the table gives just "Ready."
 */
import type {
  BillingSource,
  ExternalRuntimeStatus,
} from "../../../../shared/external-agent/external-runtime-status.ts";

const PAYERS: Readonly<Partial<Record<BillingSource, string>>> = {
  subscription_local_auth: "your subscription pays",
  api_key_secret_ref: "your key pays",
  api_key_env: "the key that is set on this computer pays",
  api_key_billed: "a key pays",
};

/** "Ready, your subscription pays." */
export function describeReadiness({ billingSource }: ExternalRuntimeStatus): string {
  const payer = PAYERS[billingSource];
  return payer ? `Ready, ${payer}.` : "Ready.";
}

/*
 * Turns the inputs of an identity rule into a salted SHA-256 digest in hex, which merge events and
 * suggestions carry in place of the readable values.
 */
import { createHash } from "node:crypto";

const SALT_BYTES = 32;
const BETWEEN_PARTS = "\u001e";
const BETWEEN_INPUTS = "\u001f";

/** Tells what a rule went by without telling it: the salt is the vault's own. */
export function computeRuleInputsHash(
  salt: Uint8Array,
  ruleId: string,
  hashInputs: Readonly<Record<string, string | undefined>>,
): string {
  if (salt.length !== SALT_BYTES) {
    throw new Error(`vault_salt must be 32 bytes; got ${salt.length}. Check vault_settings.vault_salt.`);
  }
  // Sorted by name and without undefined values, so { b: "2", a: "1" } and { a: "1", b: "2" } give
  // the same text.
  const inputs = Object.keys(hashInputs)
    .filter((name) => hashInputs[name] !== undefined)
    .sort()
    .map((name) => `${name}=${hashInputs[name]}`);
  const text = [ruleId, inputs.join(BETWEEN_INPUTS)].join(BETWEEN_PARTS).normalize("NFC");
  return createHash("sha256").update(salt).update(BETWEEN_PARTS).update(text).digest("hex");
}

export const MAX_VAULT_NAME_LENGTH = 100;

// Names of files are made from vault names, and these are not allowed in them everywhere.
const FORBIDDEN_CHARACTERS = ["/", "\\", ":", "*", "?", '"', "<", ">", "|"];

/** What is wrong with a name for a vault, or null when it can be used. */
export function validateVaultName(proposedName: string): string | null {
  const name = proposedName.trim();
  if (name === "") return "Vault name cannot be empty";
  if (name.length > MAX_VAULT_NAME_LENGTH) {
    return `Vault name cannot exceed ${MAX_VAULT_NAME_LENGTH} characters`;
  }
  if (/\p{Cc}/u.test(name)) return "Vault name contains invalid characters";
  if (FORBIDDEN_CHARACTERS.some((character) => name.includes(character))) {
    return `Vault name cannot contain ${FORBIDDEN_CHARACTERS.join(" ")}`;
  }
  return /^\.+$/.test(name) ? "Vault name cannot be only dots" : null;
}

const SECRET_MEMBER =
  /("(?:[\w.-]{0,40}(?:api[-_]?key|password|passphrase|secret|authorization|(?:access|refresh|bot|auth|bearer|session)[-_]?token)|token)"\s*:\s*")[^"\\]*(?:\\.[^"\\]*)*"/gi;
const SECRET_TEXT =
  /\b(?:sk|pk|ghp|gho|xox[a-z])[-_][\w-]{0,80}\d[\w-]{7,}|\bAIza[\w-]{30,}|\bBearer\s+[\w.~+/=-]{16,}/g;

/** A text, JSON or not, without the keys, tokens and passwords that it holds. */
export function maskSecrets(text: string): string {
  return text.replace(SECRET_MEMBER, '$1[secret]"').replace(SECRET_TEXT, "[secret]");
}

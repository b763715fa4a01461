/** What became of trying a key at its provider. "unreadable": a stored one that can't be decrypted any more. */
export type KeyVerdict =
  | "accepted"
  | "wrong-key"
  | "empty-account"
  | "rate-limit"
  | "no-connection"
  | "provider-down"
  | "unclear"
  | "unreadable";

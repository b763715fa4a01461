/** In the order in which they are told. */
export const LOCAL_AI_SENSITIVE_CATEGORIES = [
  "private-key",
  "api-key",
  "auth-token",
  "password",
  "credential",
  "secret",
] as const;
export type LocalAiSensitiveCategory = (typeof LOCAL_AI_SENSITIVE_CATEGORIES)[number];

const LOGIN_WORDS = ["token", "tokens", "auth", "oauth", "bearer", "jwt"];

/** The kind of secret that something of this name holds. "key" alone names one only among settings. */
export function matchSensitiveCategory(
  name: string,
  isBareKeySensitive = false,
): LocalAiSensitiveCategory | null {
  const segments = segmentsOf(name);
  const has = (...words: readonly string[]) => segments.some((segment) => words.includes(segment));
  const contains = (text: string) => segments.some((segment) => segment.includes(text));
  const hasKey = has("key", "keys");
  if ((hasKey && has("private")) || contains("privatekey")) return "private-key";
  if ((hasKey && has("api")) || contains("apikey")) return "api-key";
  if (has(...LOGIN_WORDS)) return "auth-token";
  if (has("password", "passwords", "passwd", "pwd") || contains("passphrase")) return "password";
  if (contains("credential") || has("cred", "creds")) return "credential";
  if (contains("secret") || (isBareKeySensitive && hasKey)) return "secret";
  return null;
}

export function classifyLocalAiSensitiveKey(key: string): LocalAiSensitiveCategory | null {
  return matchSensitiveCategory(key, true);
}

export function isLocalAiSensitiveBasename(basename: string): boolean {
  return matchSensitiveCategory(basename) !== null;
}

/** Whether a name is sensitive for nothing but such words, which also stand in the names of instructions. */
export function isSensitiveForLoginsOnly(name: string): boolean {
  const others = segmentsOf(name).filter((segment) => !LOGIN_WORDS.includes(segment));
  return (
    matchSensitiveCategory(name) === "auth-token" && matchSensitiveCategory(others.join(" "), true) === null
  );
}

function segmentsOf(name: string): readonly string[] {
  return name
    .replace(/([\p{Ll}\d])(?=\p{Lu})|(\p{Lu})(?=\p{Lu}\p{Ll})/gu, "$& ")
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);
}

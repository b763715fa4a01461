import { isRecord } from "../../../../../../../shared/values.ts";
import { maskSecrets } from "../../../../../libs/mask-secrets.ts";
import { classifyLocalAiSensitiveKey } from "./sensitive-names.ts";

const MASK = "[secret]";

const KEY_NAME = "[A-Z0-9 ]{0,30}PRIVATE KEY(?: BLOCK)?-----";
/** Keys and tokens known by their form. */
const KNOWN_FORMS = [
  `-----BEGIN ${KEY_NAME}(?:(?!-----)[^]){1,20000}-----END ${KEY_NAME}`,
  // The end is missing where somebody has cut the text. What only speaks of keys goes on with words.
  String.raw`-----BEGIN ${KEY_NAME}(?:(?:\s|\\[nr])*[\w+/=]{32,})+`,
  String.raw`\bgithub_pat_\w{20,}`,
  String.raw`\bgh[opsur]_\w{20,}`,
  String.raw`\bglpat-[\w-]{16,}`,
  String.raw`\bnpm_\w{30,}`,
  String.raw`\bhf_[A-Za-z]{30,}`,
  String.raw`\b(?:AKIA|ASIA)[A-Z0-9]{16}\b`,
  String.raw`\beyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10,}`,
  String.raw`\b(?:sk|pk|rk)_(?:live|test)_\w{16,}`,
];
const KNOWN_SECRET = new RegExp(KNOWN_FORMS.join("|"), "g");

/** As shells and their files set it. What refers to another variable holds no secret. */
const ASSIGNED_SECRET =
  /\b([A-Z][A-Z0-9_]{0,60}(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD)=)(["']?)(?![$<{(*[])[^\s"'`;&|]{8,}/g;

/** A text of a log without what looks like a key, a token or a password in it. */
export function withoutSecrets(text: string): string {
  return maskSecrets(text.replace(KNOWN_SECRET, MASK).replace(ASSIGNED_SECRET, `$1$2${MASK}`));
}

/** Long and without any word: nobody would call a model or a theme so. */
const RANDOM_TEXT = /^(?=.*\d)(?=.*[A-Za-z])[\w+/=-]{32,}$/;
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Whether the value of a setting looks like a secret, whatever the setting's name. */
export function looksLikeLocalAiSensitiveValue(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(looksLikeLocalAiSensitiveValue);
  if (isRecord(value)) {
    return Object.entries(value).some(
      ([key, member]) => classifyLocalAiSensitiveKey(key) !== null || looksLikeLocalAiSensitiveValue(member),
    );
  }
  if (typeof value !== "string") return false;
  const text = value.trim();
  return withoutSecrets(text) !== text || (RANDOM_TEXT.test(text) && !UUID.test(text));
}

import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { SECURE_STORAGE_LOCKED } from "../../augmentation/jobs/augmentation-runner.ts";
import { TextsLimitedError } from "../providers/gemini-allowance.ts";

/** What keeps texts from being embedded, as far as a person can do something about it. */
export const EMBEDDING_TROUBLES = [
  "key-missing",
  "key-refused",
  "keyring-locked",
  "quota-used-up",
  "texts-limited",
  "service-busy",
  "service-unreachable",
  "model-missing",
  "model-unusable",
  "unknown",
] as const;
export type EmbeddingTrouble = (typeof EMBEDDING_TROUBLES)[number];

/** Errors of workers come as texts. The first that fits tells them. */
const BY_MESSAGE: readonly (readonly [RegExp, EmbeddingTrouble])[] = [
  [/LOCAL_LLAMA|local-llama|localEmbed/i, "model-unusable"],
  [/quota|billing|credit balance/i, "quota-used-up"],
  [
    /cannot connect|fetch failed|ECONN|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|socket|time[d-]? ?out|aborted/i,
    "service-unreachable",
  ],
  [/rate.?limit|too many requests|overloaded|unavailable|\b(429|5\d\d)\b/i, "service-busy"],
];

export function nameEmbeddingTrouble(error: unknown): EmbeddingTrouble {
  if (hasErrorCode(error, SECURE_STORAGE_LOCKED)) return "keyring-locked";
  if (error instanceof AuthenticationError) {
    return error.reason === "not_configured" ? "key-missing" : "key-refused";
  }
  if (error instanceof TextsLimitedError) return "texts-limited";
  const message = messageOf(error);
  return BY_MESSAGE.find(([pattern]) => pattern.test(message))?.[1] ?? "unknown";
}

/** What has been in the way since texts were last embedded. */
export class TroubleMemory {
  #latest: EmbeddingTrouble | undefined;

  get latest(): EmbeddingTrouble | undefined {
    return this.#latest;
  }

  note(error: unknown): void {
    this.#latest = nameEmbeddingTrouble(error);
  }

  forget(): void {
    this.#latest = undefined;
  }
}

/** The one of the process. */
export const embeddingTrouble = new TroubleMemory();

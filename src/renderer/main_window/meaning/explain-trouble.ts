/*
 * Translates a trouble code into a reason and, where the user can do something, a remedy. The
 * provider is looked up among the cloud services for the maker’s name, which is then put into the
 * sentence; a provider that isn’t found there, such as the local model, becomes “The service”.
 */
import type { EmbeddingTrouble } from "../../../main/services/embeddings/operation/embedding-trouble.ts";
import type { Explanation } from "../problems/explain-file-trouble.ts";
import { KEYS_ARE_LOCKED } from "../settings/tokens/keys-are-locked.ts";
import { findCloudService } from "./cloud-services.ts";

/**
 * A function, because the maker is known only when the trouble is explained. Entries about the
 * model file or locked keys ignore it.
 */
type Explain = (maker: string) => Explanation;

/**
 * The record type demands an entry for each trouble, so a new code without a text here fails the
 * type check.
 */
const EXPLANATIONS: Readonly<Record<EmbeddingTrouble, Explain>> = {
  "key-missing": (maker) => ({ reason: `There is no key for ${maker}.`, remedy: "Enter one." }),
  "key-refused": (maker) => ({
    reason: `${maker} doesn’t accept the key.`,
    remedy: "Check that all of it was copied, or get a new one.",
  }),
  "keyring-locked": () => ({ reason: KEYS_ARE_LOCKED, remedy: "Unlock them." }),
  "quota-used-up": (maker) => ({
    reason: `Your account with ${maker} is used up.`,
    remedy: "Add credit there, or choose another service.",
  }),
  "texts-limited": (maker) => ({
    reason: `${maker} takes only so many texts a minute and a day with this key. Kestrune goes on by itself.`,
  }),
  "service-busy": (maker) => ({
    reason: `${maker} takes no more for the moment.`,
    remedy: "Try again in a minute.",
  }),
  "service-unreachable": (maker) => ({
    reason: `${maker} could not be reached.`,
    remedy: "Check your internet connection.",
  }),
  "model-missing": () => ({ reason: "No model file is chosen.", remedy: "Choose one." }),
  "model-unusable": () => ({
    reason: "The model file can’t be used.",
    remedy: "It may be damaged, moved, or too large for this computer. Choose another one.",
  }),
  unknown: () => ({ reason: "Something went wrong.", remedy: "Kestrune’s log says more." }),
};

/** The same in one line. */
export function tellTrouble(...trouble: Parameters<typeof explainTrouble>): string {
  const { reason, remedy } = explainTrouble(...trouble);
  // Drops a missing remedy, so that no space is left at the end. “key-missing” with “openai” gives
  // “There is no key for OpenAI. Enter one.”, while “texts-limited” gives its reason alone.
  return [reason, remedy].filter(Boolean).join(" ");
}

/** What is in the way of the search by meaning, and what the user can do about it. */
export const explainTrouble = (trouble: EmbeddingTrouble, provider: string | undefined): Explanation =>
  EXPLANATIONS[trouble](findCloudService(provider)?.maker ?? "The service");
